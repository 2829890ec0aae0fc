import { countedImageRole, isCanonicalImageRole } from '../records/canonical-image-role'
import {
  type ArrivingAttachment,
  type ArrivingWorldBundle,
  WORLD_ASSET_KINDS,
  type WorldAssetImageVersion,
  type WorldAssetKind,
  type WorldBundle,
} from '../records/world'
import { withoutAssetTexts } from './image-version-texts'
import { withStylesOf } from './merged-styles'

type ArrivingVersion = NonNullable<ArrivingWorldBundle['assetImageVersions']>[number]

/** The merged world with one image for each asset and role: the one that was chosen later. The current version is one of the main picture. */
export function settleMergedImages<Bundle extends ArrivingWorldBundle>(
  merged: Bundle,
  existing: WorldBundle,
  incoming: ArrivingWorldBundle,
): Bundle {
  const characterAssets = mergeAttachments('character', existing, incoming)
  const sheets = new Map(
    characterAssets.filter(({ role }) => isCanonicalImageRole('character', role)).map(({ parentId, blobHash }) => [parentId, blobHash]),
  )
  const storedSheets = new Map(existing.characters.map(({ id, primarySheetBlobHash }) => [id, primarySheetBlobHash]))
  const characters = merged.characters.map((character) => ({
    ...character,
    primarySheetBlobHash: sheets.get(character.id) ?? character.primarySheetBlobHash ?? storedSheets.get(character.id) ?? null,
  }))
  const settled = {
    ...merged,
    ...{ characters, characterAssets },
    sceneAssets: mergeAttachments('scene', existing, incoming),
    propAssets: mergeAttachments('prop', existing, incoming),
  }
  return withWorkOfBoth(settled, existing, incoming)
}

/** The world with all images that its assets have had on either side, and with the styles of both. */
export function withWorkOfBoth<Bundle extends ArrivingWorldBundle>(
  settled: Bundle,
  existing: WorldBundle,
  incoming: ArrivingWorldBundle,
): Bundle {
  return withImagesOfBoth([existing, incoming].reduce<Bundle>(withStylesOf, settled), existing, incoming)
}

/** The world with all images that its assets have had on either side. */
export function withImagesOfBoth<Bundle extends ArrivingWorldBundle>(
  settled: Bundle,
  existing: WorldBundle,
  incoming: ArrivingWorldBundle = settled,
): Bundle {
  const assetIds = new Set(WORLD_ASSET_KINDS.flatMap((kind) => settled[`${kind}s`].map(({ id }) => id)))
  const versions = mergeVersions(existing, incoming).filter(({ entityId }) => assetIds.has(entityId))
  return withCurrentImages({ ...settled, assetImageVersions: versions })
}

/** The world in whose histories the current image is the one that the asset shows, where that was recorded. */
export function withCurrentImages<Bundle extends ArrivingWorldBundle>(bundle: Bundle): Bundle {
  return { ...bundle, assetImageVersions: markCurrent(bundle.assetImageVersions ?? [], listMainPictures(bundle)) }
}

function mergeAttachments(kind: WorldAssetKind, existing: WorldBundle, incoming: ArrivingWorldBundle): ArrivingAttachment[] {
  const placeOf = ({ parentId, role }: ArrivingAttachment) => `${parentId} ${countedImageRole(kind, role)}`
  const merged = new Map(existing[`${kind}Assets`].map((attachment): [string, ArrivingAttachment] => [placeOf(attachment), attachment]))
  for (const attachment of incoming[`${kind}Assets`]) {
    const stored = merged.get(placeOf(attachment))
    if (!stored || stored.createdAt <= attachment.createdAt) merged.set(placeOf(attachment), attachment)
  }
  return [...merged.values()]
}

/** An image that both sides have recorded alike is one version. The stored one may have later texts. */
function mergeVersions(existing: WorldBundle, { assetImageVersions: arriving = [] }: ArrivingWorldBundle): ArrivingVersion[] {
  const stored = existing.assetImageVersions
  const [ids, images] = [new Set(stored.map(({ id }) => id)), new Set(stored.map(describeImage))]
  return [...stored, ...arriving.filter((version) => !ids.has(version.id) && !images.has(describeImage(version)))]
}

/** The blob of each asset that has a main picture. */
function listMainPictures(bundle: ArrivingWorldBundle): Map<string, string> {
  const attached = WORLD_ASSET_KINDS.flatMap((kind) => bundle[`${kind}Assets`].filter(({ role }) => isCanonicalImageRole(kind, role)))
  const pictures = new Map(attached.map(({ parentId, blobHash }) => [parentId, blobHash]))
  for (const { id, primarySheetBlobHash } of bundle.characters) if (primarySheetBlobHash) pictures.set(id, primarySheetBlobHash)
  return pictures
}

function markCurrent(versions: readonly ArrivingVersion[], mainPictures: ReadonlyMap<string, string>): ArrivingVersion[] {
  const current = new Map<string, ArrivingVersion>()
  for (const version of versions) {
    const { entityId, blobHash, isCurrent } = version
    if (mainPictures.get(entityId) === blobHash && (isCurrent || !current.get(entityId)?.isCurrent)) current.set(entityId, version)
  }
  return versions.map((version) => ({ ...version, isCurrent: current.get(version.entityId) === version }))
}

/** What tells the versions of an asset apart in the database. */
function describeImage(version: ArrivingVersion | WorldAssetImageVersion): string {
  const { entityKind, entityId, blobHash, source, generationPrompt = null, generationSource = {} } = version
  return JSON.stringify([entityKind, entityId, blobHash, source, generationPrompt, withoutAssetTexts(generationSource)])
}
