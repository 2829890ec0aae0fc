import { createTovanAssetUrl } from '#schema/blob-hash'
import type { WorldBundle } from '#schema/records/world'

/** The bundle as it is written to its file: without addresses that hold on this machine only. */
export function stableWorldFileBundle(bundle: WorldBundle): WorldBundle {
  return {
    ...bundle,
    characterAssets: bundle.characterAssets.map(withStablePreview),
    sceneAssets: bundle.sceneAssets.map(withStablePreview),
    propAssets: bundle.propAssets.map(withStablePreview),
    sharedAssets: bundle.sharedAssets.map(withStablePreview),
    // Files of earlier versions have no such list.
    ...(bundle.assetImageVersions && { assetImageVersions: bundle.assetImageVersions.map(withStablePreview) }),
  }
}

function withStablePreview<Entry extends { blobHash?: string | null }>(entry: Entry): Entry {
  return entry.blobHash ? { ...entry, previewUrl: createTovanAssetUrl(entry.blobHash) } : entry
}
