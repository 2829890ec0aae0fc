import type { ArrivingWorldBundle, WorldAssetImageVersion, WorldBundle } from '../records/world'

type ArrivingVersion = NonNullable<ArrivingWorldBundle['assetImageVersions']>[number]

/**
 * The merged world with one current image for each asset: the arriving one, or the stored one where none arrives. An image
 * that both sides have recorded alike is one version.
 */
export function settleMergedImages<Bundle extends ArrivingWorldBundle>(
  merged: Bundle,
  existing: WorldBundle,
  incoming: ArrivingWorldBundle,
): Bundle {
  const sheets = new Map(existing.characters.map(({ id, primarySheetBlobHash }) => [id, primarySheetBlobHash]))
  const arriving = incoming.assetImageVersions ?? []
  const arrivingIds = new Set(arriving.map(({ id }) => id))
  const arrivingImages = new Set(arriving.map(describeImage))
  const replaced = new Set(arriving.filter(({ isCurrent }) => isCurrent).map(({ entityId }) => entityId))
  const kept = existing.assetImageVersions
    .filter((version) => !arrivingIds.has(version.id) && !arrivingImages.has(describeImage(version)))
    .map((version) => ({ ...version, isCurrent: version.isCurrent && !replaced.has(version.entityId) }))
  return {
    ...merged,
    characters: merged.characters.map((character) => ({
      ...character,
      primarySheetBlobHash: character.primarySheetBlobHash ?? sheets.get(character.id) ?? null,
    })),
    assetImageVersions: [...kept, ...arriving],
  }
}

/** What tells the versions of an asset apart in the database. */
function describeImage(version: ArrivingVersion | WorldAssetImageVersion): string {
  const { entityKind, entityId, blobHash, source, generationPrompt = null, generationSource = {} } = version
  return JSON.stringify([entityKind, entityId, blobHash, source, generationPrompt, generationSource])
}
