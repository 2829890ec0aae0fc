import { WORLD_ASSET_KINDS, type WorldAssetKind, type WorldBundle } from '../records/world'
import { listTextVersions } from './earlier-texts'
import { isSameText, readAssetTexts } from './image-version-texts'

/** Where the history of an asset has what it said until somebody else replaced that. */
export interface KeptTexts {
  worldId: string
  entityKind: WorldAssetKind
  entityId: string
  versionId: string
}

/**
 * The assets whose texts somebody has replaced who had not seen them, with the version of their history that has those texts. What its user
 * has replaced on another device, having read it, is no loss, and neither is what stays within the new text.
 */
export function listOverwrittenTexts(before: WorldBundle, after: WorldBundle): KeptTexts[] {
  return WORLD_ASSET_KINDS.flatMap((entityKind) => {
    const known = new Map(before[`${entityKind}s`].map((asset) => [asset.id, readAssetTexts(asset)]))
    return after[`${entityKind}s`].flatMap((asset) => {
      const texts = known.get(asset.id)
      if (!texts || !Object.values(texts).some(Boolean) || isSameText(texts, readAssetTexts(asset))) return []
      const images = after.assetImageVersions.filter(({ entityId, isCurrent }) => entityId === asset.id && !isCurrent)
      const kept = [...images, ...listTextVersions(entityKind, asset)].find(
        ({ generationSource: { assetTexts, agentTexts, isOverwritten } }) => (isOverwritten || agentTexts) && isSameText(assetTexts, texts),
      )
      return kept ? { worldId: after.world.id, entityKind, entityId: asset.id, versionId: kept.id } : []
    })
  })
}
