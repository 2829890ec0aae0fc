import type { Database } from 'better-sqlite3'
import { createEntityId } from '#schema/records/entity-id'
import type { WorldAssetKind } from '#schema/records/world'
import { fingerprint } from './content-fingerprint'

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

/** The id that `deriveEntityId` gives at first. */
export function deriveId(kind: 'episode' | 'shot' | WorldAssetKind, source: readonly string[]): string {
  return `${kind}_${fingerprint(source).slice(0, 16)}`
}

/**
 * For a record that is derived from others: on each of an account's devices it gets the same id, so that two of them don't derive it
 * twice. Another where an earlier one still has that id.
 */
export function deriveEntityId(db: Database, kind: 'episode' | 'shot' | WorldAssetKind, source: readonly string[]): string {
  const id = deriveId(kind, source)
  return isFreeId(db, kind, id) ? id : newEntityId(kind)
}

export const isFreeId = (db: Database, kind: 'episode' | 'shot' | WorldAssetKind, id: string): boolean =>
  !db.prepare(`SELECT 1 FROM ${kind}s WHERE id = ?`).get(id)
