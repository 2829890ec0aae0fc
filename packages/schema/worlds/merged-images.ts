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

type ArrivingVersion = NonNullable<ArrivingWorldBundle['assetImageVersions']>[number]

/**
 * The merged world with one image for each asset and role: the arriving one, or the stored one where none arrives. The current
 * version is one of the main picture.
 */
export function settleMergedImages<Bundle extends ArrivingWorldBundle>(
  merged: Bundle,
  existing: WorldBundle,
  incoming: ArrivingWorldBundle,
): Bundle {
  const storedSheets = new Map(existing.characters.map(({ id, primarySheetBlobHash }) => [id, primarySheetBlobHash]))
  const characters = merged.characters.map((character) => ({
    ...character,
    primarySheetBlobHash: character.primarySheetBlobHash ?? storedSheets.get(character.id) ?? null,
  }))
  const sheets = new Map(characters.map(({ id, primarySheetBlobHash }) => [id, primarySheetBlobHash]))
  const isOutdatedSheet = ({ parentId, role, blobHash }: ArrivingAttachment) =>
    isCanonicalImageRole('character', role) && blobHash !== (sheets.get(parentId) ?? blobHash)
  const settled = {
    ...merged,
    characters,
    characterAssets: mergeAttachments('character', existing, incoming).filter((attachment) => !isOutdatedSheet(attachment)),
    sceneAssets: mergeAttachments('scene', existing, incoming),
    propAssets: mergeAttachments('prop', existing, incoming),
  }
  return { ...settled, assetImageVersions: markCurrent(mergeVersions(existing, incoming), listMainPictures(settled)) }
}

function mergeAttachments(kind: WorldAssetKind, existing: WorldBundle, incoming: ArrivingWorldBundle): ArrivingAttachment[] {
  const placeOf = ({ parentId, role }: ArrivingAttachment) => `${parentId} ${countedImageRole(kind, role)}`
  const arriving = incoming[`${kind}Assets`]
  const [ids, places] = [new Set(arriving.map(({ id }) => id)), new Set(arriving.map(placeOf))]
  return [...existing[`${kind}Assets`].filter((stored) => !ids.has(stored.id) && !places.has(placeOf(stored))), ...arriving]
}

/** An image that both sides have recorded alike is one version. */
function mergeVersions(existing: WorldBundle, { assetImageVersions: arriving = [] }: ArrivingWorldBundle): ArrivingVersion[] {
  const [ids, images] = [new Set(arriving.map(({ id }) => id)), new Set(arriving.map(describeImage))]
  return [...existing.assetImageVersions.filter((stored) => !ids.has(stored.id) && !images.has(describeImage(stored))), ...arriving]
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
