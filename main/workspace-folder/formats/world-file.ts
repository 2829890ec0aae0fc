import { createTovanAssetUrl } from '#schema/blob-hash'
import { isEqual } from '#schema/is-equal'
import type { WorldAssetRevisionSnapshot, WorldBundle } from '#schema/records/world'
import type { WrittenWorldBundle } from '#schema/worlds/read-world-bundle'

/** The bundle as it is written to its file: without addresses that hold on this machine only. */
export function stableWorldFileBundle<Bundle extends WorldBundle>(bundle: Bundle): Bundle {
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

/** Whether the one knows all pictures and voices that shots may have locked in the other. Each computer may have locked some of its own. */
export function holdsLockedMedia(one: WrittenWorldBundle, { revisionSnapshots = [] }: WrittenWorldBundle): boolean {
  const keyOf = ({ entityKind, entityId, entityRevision, assetRole }: WorldAssetRevisionSnapshot) =>
    JSON.stringify([entityKind, entityId, entityRevision, assetRole])
  const known = new Set(one.revisionSnapshots?.map(keyOf))
  return revisionSnapshots.every((snapshot) => known.has(keyOf(snapshot)))
}

function withoutSources({ world, revisionSnapshots: _snapshots, ...lists }: WrittenWorldBundle) {
  const entries = Object.entries(lists).map(([name, list]) => [name, list.map((entry) => ({ ...entry, generationSource: null }))])
  return { world, ...Object.fromEntries(entries) }
}

function withStablePreview<Entry extends { blobHash?: string | null }>(entry: Entry): Entry {
  return entry.blobHash ? { ...entry, previewUrl: createTovanAssetUrl(entry.blobHash) } : entry
}
