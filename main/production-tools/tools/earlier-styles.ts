import { listWorldEntities, resolveWorldAssetCanonicalData } from '#schema/canvas/world-assets/canonical-data'
import { findOutdatedPicture } from '#schema/canvas/world-assets/outdated-pictures'
import { resolveWorldStyleProfile } from '#schema/production/styles/world-style-resolution'
import { type CharacterRecord, type SceneRecord, WORLD_ASSET_KINDS, type WorldBundle } from '#schema/records/world'
import { currentStyleOf } from '#schema/worlds/style-snapshot'

/** The assets whose pictures the window marks as drawn in another style. A photograph has none. */
export function listAssetsInOtherStyle(world: WorldBundle): (CharacterRecord | SceneRecord)[] {
  const { profile } = resolveWorldStyleProfile(world.world.style)
  const style = profile && currentStyleOf(profile)
  return WORLD_ASSET_KINDS.flatMap((entityType) =>
    listWorldEntities(world, entityType).filter(({ id: entityId }) => {
      const { previewBlobHash, generationSource } = resolveWorldAssetCanonicalData({ entityType, entityId }, world) ?? {}
      return previewBlobHash && findOutdatedPicture({ entityId, generationSource }, style, world) === 'staleStyle'
    }),
  )
}
