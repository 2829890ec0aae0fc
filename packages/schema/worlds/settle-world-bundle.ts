import { createUniqueNumberedEntityName } from '../copy-names'
import { normalizeNameKey, requireEntityName } from '../entity-names'
import { isCanonicalImageRole } from '../records/canonical-image-role'
import { isSafeEntityId } from '../records/entity-id'
import type { ArrivingAttachment, ArrivingWorldBundle, WorldAssetKind, WorldBundle } from '../records/world'

/**
 * Holds a world that arrives as a whole to the rules that single edits keep. Unusable ids and names are refused; a name that is
 * taken gets a number, and of several main pictures of an asset one stays.
 */
export function settleWorldBundle(bundle: ArrivingWorldBundle, stored: WorldBundle | null): ArrivingWorldBundle {
  requireSafeIds(bundle)
  const names = chooseUniqueNames(bundle, stored)
  const named = <Asset extends { id: string; name: string }>(asset: Asset) => ({ ...asset, name: names.get(asset.id) ?? asset.name })
  const sheets = new Map(bundle.characters.map(({ id, primarySheetBlobHash }) => [id, primarySheetBlobHash]))
  return {
    ...bundle,
    world: { ...bundle.world, name: requireEntityName('world', bundle.world.name) },
    characters: bundle.characters.map(named),
    characterAssets: keepOneMainPicture('character', bundle.characterAssets, sheets),
    scenes: bundle.scenes.map(named),
    sceneAssets: keepOneMainPicture('scene', bundle.sceneAssets),
    props: bundle.props.map(named),
    propAssets: keepOneMainPicture('prop', bundle.propAssets),
  }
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

function listAssets({ characters, scenes, props }: ArrivingWorldBundle) {
  return [...characters, ...scenes, ...props]
}
