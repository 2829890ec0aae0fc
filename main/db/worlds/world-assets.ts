import { createDuplicateNameErrorMessage, findDuplicateName, requireEntityName } from '#schema/entity-names'
import { isOneOf } from '#schema/record-reading'
import { WORLD_ASSET_KINDS, type WorldAssetKind } from '#schema/records/world'
import type { WorldAssetSelection } from '#schema/records/new-world-records'
import { timestamp } from '../timestamp'
import type { WorldConnection } from './world-connection'
import { touchWorld } from './world-records'

const TABLES = {
  character: { label: 'Character', entities: 'characters', attachments: 'character_assets', parentId: 'character_id' },
  scene: { label: 'Scene', entities: 'scenes', attachments: 'scene_assets', parentId: 'scene_id' },
  prop: { label: 'Prop', entities: 'props', attachments: 'prop_assets', parentId: 'prop_id' },
} as const

/** Only active characters, scenes and props are listed, changed or counted for names. */
export const IS_ACTIVE = `deleted_at IS NULL AND status <> 'deleted'`

/** The tables behind a kind. Kinds arrive in stored records too, so another text is refused before it reaches a statement. */
export function tablesOf(kind: WorldAssetKind) {
  if (!isOneOf(WORLD_ASSET_KINDS, kind)) throw new Error(`"${String(kind)}" is not a kind of World asset.`)
  return TABLES[kind]
}

export function listWorldAssetNames(connection: WorldConnection, worldId: string): { id: string; name: string }[] {
  return connection
    .prepare<{ id: string; name: string }>(
      WORLD_ASSET_KINDS.map((kind) => `SELECT id, name FROM ${tablesOf(kind).entities} WHERE world_id = @worldId AND ${IS_ACTIVE}`).join(
        ' UNION ALL ',
      ),
    )
    .all({ worldId })
}

/** Characters, scenes and props of a world share their names. */
export function assertWorldAssetNameAvailable(connection: WorldConnection, worldId: string, name: string, excludedId?: string): void {
  requireEntityName('world_asset', name)
  if (findDuplicateName(listWorldAssetNames(connection, worldId), name, excludedId))
    throw new Error(createDuplicateNameErrorMessage('world_asset', name))
}

/** Null for an asset that is active or has no row any more. */
export function findWorldAssetDeletionTime(connection: WorldConnection, { kind, entityId }: WorldAssetSelection): string | null {
  const row = connection
    .prepare<{ deletedAt: string | null }>(`SELECT deleted_at AS deletedAt FROM ${tablesOf(kind).entities} WHERE id = @entityId`)
    .get({ entityId })
  return row?.deletedAt ?? null
}

/** Deletes one character, scene or prop for good as far as users can tell: nothing is kept to undo it with. */
export function deleteWorldAsset(connection: WorldConnection, selection: WorldAssetSelection): void {
  const { entities, label } = tablesOf(selection.kind)
  const row = connection
    .prepare<{ worldId: string; status: string }>(`SELECT world_id AS worldId, status FROM ${entities} WHERE id = @entityId`)
    .get({ entityId: selection.entityId })
  if (!row) throw new Error(`${label} ${selection.entityId} was not found.`)
  if (row.status === 'deleted') return
  connection.transaction(() => {
    const now = timestamp()
    markWorldAssetDeleted(connection, row.worldId, selection, now)
    touchWorld(connection, row.worldId, now)
  })
}

/** The row stays, and so do the attachments, which share its deletion time; the image versions go. */
export function markWorldAssetDeleted(
  connection: WorldConnection,
  worldId: string,
  { kind, entityId }: WorldAssetSelection,
  now: string,
): void {
  const { entities, attachments, parentId } = tablesOf(kind)
  connection
    .prepare(`UPDATE ${attachments} SET deleted_at = @now, updated_at = @now WHERE ${parentId} = @entityId AND deleted_at IS NULL`)
    .run({ entityId, now })
  connection
    .prepare('DELETE FROM world_asset_image_versions WHERE world_id = @worldId AND entity_kind = @kind AND entity_id = @entityId')
    .run({ worldId, kind, entityId })
  connection
    .prepare(
      `UPDATE ${entities} SET status = 'deleted', revision = revision + 1, deleted_at = @now, updated_at = @now
       WHERE id = @entityId AND world_id = @worldId AND deleted_at IS NULL`,
    )
    .run({ worldId, entityId, now })
}
