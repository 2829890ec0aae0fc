/*
 * Attaches images to characters, scenes and props, and shared assets to a world. The methods find
 * their target through `changeAsset` or `changeWorld` and alter the bundle they are handed in
 * place. `attachImage` and `attachSharedAsset` work on a bundle alone, so other changes to a world
 * can use them as well. An entity's image replaces the one in the same role, whereas shared assets
 * only add up.
 */
import type { NewAttachment, NewWorldSharedAsset } from '#bridge/local-store/worlds'
import { createId } from '#schema/canvas/create-id'
import { readString } from '#schema/record-reading'
import type { AssetAttachmentRecord, WorldAssetKind, WorldBundle, WorldSharedAssetRecord } from '#schema/records/world'
import { countedImageRole, isCanonicalImageRole } from '#schema/records/canonical-image-role'
import type { ContentStore } from '../local-store'
import { now } from './timestamps'
import { changeAsset, changeWorld, readBrowserWorldState, findAsset, type WorldAsset } from './world-state'

const GENERATION_REFERENCE = 'generation_reference'

export const attachments = {
  async attachCharacterAsset(characterId, input) {
    return changeAsset('character', characterId, (asset, bundle) => attachImage(bundle, 'character', asset, input))
  },
  async attachSceneAsset(sceneId, input) {
    return changeAsset('scene', sceneId, (asset, bundle) => attachImage(bundle, 'scene', asset, input))
  },
  async attachPropAsset(propId, input) {
    return changeAsset('prop', propId, (asset, bundle) => attachImage(bundle, 'prop', asset, input))
  },

  async attachWorldSharedAsset(worldId, input) {
    return changeWorld(worldId, (bundle) => attachSharedAsset(bundle, input))
  },

  async removeWorldAssetGenerationReference(kind, entityId) {
    // Looks first without changing anything, to learn whether there is a reference to remove.
    const stored = readBrowserWorldState().bundles.find((bundle) => findAsset(bundle, kind, entityId))
    // An asset without such a reference keeps its revision and date. One that isn't found at all
    // passes this line and is left to `changeAsset`.
    if (stored && !stored[`${kind}Assets`].some(({ parentId, role }) => parentId === entityId && role === GENERATION_REFERENCE)) return
    changeAsset(kind, entityId, (asset, bundle) => {
      removeRole(bundle, kind, entityId, GENERATION_REFERENCE)
      asset.revision += 1
      asset.updatedAt = now()
    })
  },
} satisfies Partial<ContentStore>

/** Takes the place of the asset's image of the same role. What stands for the asset from now on is no earlier version. */
export function attachImage(bundle: WorldBundle, kind: WorldAssetKind, asset: WorldAsset, input: NewAttachment): AssetAttachmentRecord {
  // Read once, so that both dates of the new attachment are the same.
  const createdAt = now()
  const { role = null, label = null, blobHash, generationSource } = input
  const attachment: AssetAttachmentRecord = {
    id: createId('asset'),
    parentId: asset.id,
    role,
    label,
    blobHash,
    previewUrl: previewOf(input),
    generationSource: generationSource ?? {},
    revision: 1,
    createdAt,
    updatedAt: createdAt,
  }
  // Must come before the push: afterwards it would remove the new attachment too, which has the
  // same parent and role.
  removeRole(bundle, kind, asset.id, role)
  bundle[`${kind}Assets`].push(attachment)
  if (isCanonicalImageRole(kind, role)) {
    for (const version of bundle.assetImageVersions) if (version.entityId === asset.id) version.isCurrent = false
  }
  // Only some assets have this field, and `in` asks whether it exists, so one that is still null
  // gets filled too. The asset's revision rises here because the asset itself changes; for other
  // roles this function leaves it alone.
  if ('primarySheetBlobHash' in asset && isCanonicalImageRole(kind, role)) {
    Object.assign(asset, { primarySheetBlobHash: blobHash, revision: asset.revision + 1 })
  }
  return attachment
}

/**
 * Replaces nothing: the same image added twice makes two records, each with its own id.
 */
export function attachSharedAsset(bundle: WorldBundle, input: NewWorldSharedAsset): WorldSharedAssetRecord {
  const { kind, label = null, blobHash, styleProfileId = null, generationSource } = input
  const createdAt = now()
  const asset: WorldSharedAssetRecord = {
    id: createId('world_shared_asset'),
    worldId: bundle.world.id,
    kind,
    label,
    blobHash,
    styleProfileId,
    previewUrl: previewOf(input),
    generationSource: generationSource ?? {},
    revision: 1,
    createdAt,
    updatedAt: createdAt,
  }
  bundle.sharedAssets.push(asset)
  return asset
}

function removeRole(bundle: WorldBundle, kind: WorldAssetKind, entityId: string, role: string | null): void {
  // An attachment stays if it belongs to another entity or counts as another role. Both roles go
  // through `countedImageRole`, so that two spellings which count as one role replace each other.
  // Comparing the plain texts would leave both images in place.
  bundle[`${kind}Assets`] = bundle[`${kind}Assets`].filter(
    (attachment) => attachment.parentId !== entityId || countedImageRole(kind, attachment.role) !== countedImageRole(kind, role),
  )
}

function previewOf({ previewUrl, generationSource }: Pick<NewAttachment, 'previewUrl' | 'generationSource'>): string | null {
  // With `||` an empty address counts as missing too: the one in `generationSource` is tried next,
  // and null is the last resort.
  return previewUrl || readString(generationSource, 'previewUrl') || null
}
