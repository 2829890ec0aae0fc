import { createTovanAssetUrl } from '#schema/blob-hash'
import { isEqual } from '#schema/is-equal'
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

/**
 * Each computer knows in its own way where a picture came from, and keeps to that. Two that share a folder would otherwise
 * take each other's files for edits without an end.
 */
export function isSameWorld(one: WorldBundle, other: WorldBundle): boolean {
  return isEqual(withoutSources(stableWorldFileBundle(one)), withoutSources(stableWorldFileBundle(other)))
}

function withoutSources({ world, ...lists }: WorldBundle) {
  const entries = Object.entries(lists).map(([name, list]) => [name, list.map((entry) => ({ ...entry, generationSource: null }))])
  return { world, ...Object.fromEntries(entries) }
}

function withStablePreview<Entry extends { blobHash?: string | null }>(entry: Entry): Entry {
  return entry.blobHash ? { ...entry, previewUrl: createTovanAssetUrl(entry.blobHash) } : entry
}
