import { createUniqueNumberedEntityName } from '../copy-names'
import { normalizeNameKey, requireEntityName } from '../entity-names'
import { isCanonicalImageRole } from '../records/canonical-image-role'
import { isSafeEntityId } from '../records/entity-id'
import {
  type ArrivingAttachment,
  type ArrivingWorldBundle,
  type CharacterRecord,
  type SceneRecord,
  WORLD_ASSET_KINDS,
  type WorldAssetKind,
  type WorldBundle,
} from '../records/world'
import { recordReplacedImage } from './unrecorded-images'

/**
 * Holds a world that arrives as a whole to the rules that single edits keep. Unusable ids and names are refused; a name that is
 * taken gets a number, and of several main pictures of an asset one stays, and the others in its history.
 */
export function settleWorldBundle(bundle: ArrivingWorldBundle, stored: WorldBundle | null): ArrivingWorldBundle {
  requireSafeIds(bundle)
  const names = chooseUniqueNames(bundle, stored)
  const named = <Asset extends { id: string; name: string }>(asset: Asset) => ({ ...asset, name: names.get(asset.id) ?? asset.name })
  const sheets = new Map(bundle.characters.map(({ id, primarySheetBlobHash }) => [id, primarySheetBlobHash]))
  const settled = {
    ...bundle,
    world: { ...bundle.world, name: requireEntityName('world', bundle.world.name) },
    characters: bundle.characters.map(named),
    characterAssets: keepOneMainPicture('character', bundle.characterAssets, sheets),
    scenes: bundle.scenes.map(named),
    sceneAssets: keepOneMainPicture('scene', bundle.sceneAssets),
    props: bundle.props.map(named),
    propAssets: keepOneMainPicture('prop', bundle.propAssets),
  }
  return withReplacedPictures(settled, bundle)
}

function requireSafeIds(bundle: ArrivingWorldBundle): void {
  const { world, characterAssets, sceneAssets, propAssets, sharedAssets, assetImageVersions = [] } = bundle
  const records = [world, ...listAssets(bundle), ...characterAssets, ...sceneAssets, ...propAssets, ...sharedAssets, ...assetImageVersions]
  const unsafe = records.find(({ id }) => !isSafeEntityId(id))
  if (unsafe) throw new Error(`World record id ${JSON.stringify(unsafe.id.slice(0, 80))} is not allowed.`)
}

/** The asset that users know under a name keeps it. */
function chooseUniqueNames(bundle: ArrivingWorldBundle, stored: WorldBundle | null): Map<string, string> {
  const known = new Map((stored ? listAssets(stored) : []).map(({ id, name }) => [id, normalizeNameKey(name)]))
  const isKnown = ({ id, name }: { id: string; name: string }) => Number(known.get(id) === normalizeNameKey(name))
  const assets = listAssets(bundle)
    .filter(({ status }) => status !== 'deleted')
    .map(({ id, name }) => ({ id, name: requireEntityName('world_asset', name) }))
    .sort((one, other) => isKnown(other) - isKnown(one))
  const taken = new Set<string>()
  for (const asset of assets) {
    if (taken.has(normalizeNameKey(asset.name))) asset.name = createUniqueNumberedEntityName(asset.name, assets, asset.id)
    taken.add(normalizeNameKey(asset.name))
  }
  return new Map(assets.map(({ id, name }) => [id, name]))
}

/** The one that the asset itself names stays, or else the newest. */
function keepOneMainPicture(
  kind: WorldAssetKind,
  attachments: readonly ArrivingAttachment[],
  namedBlobs?: ReadonlyMap<string, string | null>,
): ArrivingAttachment[] {
  const isNamed = ({ parentId, blobHash }: ArrivingAttachment) => Number(namedBlobs?.get(parentId) === blobHash)
  const candidates = attachments
    .filter(({ role }) => isCanonicalImageRole(kind, role))
    .sort((one, other) => isNamed(one) - isNamed(other) || one.createdAt.localeCompare(other.createdAt))
  const kept = new Map(candidates.map((attachment) => [attachment.parentId, attachment]))
  return attachments.filter((attachment) => !isCanonicalImageRole(kind, attachment.role) || kept.get(attachment.parentId) === attachment)
}

/** A picture that has given way stays in the history of its asset. */
function withReplacedPictures(settled: ArrivingWorldBundle, bundle: ArrivingWorldBundle): ArrivingWorldBundle {
  const replaced = WORLD_ASSET_KINDS.flatMap((kind) => {
    const kept = new Set(settled[`${kind}Assets`])
    return bundle[`${kind}Assets`].filter((attachment) => !kept.has(attachment)).map((attachment) => ({ kind, ...attachment }))
  })
  if (replaced.length === 0) return settled
  const shown = new Set(WORLD_ASSET_KINDS.flatMap((kind) => settled[`${kind}Assets`].map(pictureKey)))
  let versions = settled.assetImageVersions ?? []
  for (const { kind, id, parentId, generationSource = {}, ...image } of replaced) {
    if (shown.has(pictureKey({ parentId, ...image }))) continue
    const asset = listAssets(settled).find((other) => other.id === parentId) as CharacterRecord | SceneRecord | undefined
    if (!asset || versions.some(({ entityId, blobHash }) => entityId === parentId && blobHash === image.blobHash)) continue
    // Each computer that settles the same gives it the same id.
    versions = [...versions, { ...recordReplacedImage(kind, asset, { ...image, generationSource }), id: `${id}_version` }]
  }
  return { ...settled, assetImageVersions: versions }
}

const pictureKey = ({ parentId, blobHash }: Pick<ArrivingAttachment, 'parentId' | 'blobHash'>) => `${parentId} ${blobHash}`

function listAssets({ characters, scenes, props }: ArrivingWorldBundle) {
  return [...characters, ...scenes, ...props]
}
