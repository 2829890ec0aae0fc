import { createEntityId } from '#schema/records/entity-id'

export type EntityKind =
  | 'world'
  | 'character'
  | 'scene'
  | 'prop'
  | 'character_asset'
  | 'scene_asset'
  | 'prop_asset'
  | 'world_shared_asset'
  | 'asset_version'
  | 'draft_asset'
  | 'show'
  | 'episode'
  | 'shot'
  | 'asset_file'

export function newEntityId(kind: EntityKind): string {
  return createEntityId(kind)
}
