import { randomUUID } from 'node:crypto'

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
  return `${kind}_${randomUUID().replaceAll('-', '').slice(0, 16)}`
}
