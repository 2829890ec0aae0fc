/*
 * Reads and writes the rows of `worlds`, with lore and style as JSON text in the table and as
 * objects outside. The list and the record reads see only accessible workspaces, and archived
 * worlds only on request; the plain writes go by id alone, so `updateWorld` first reads the world
 * through `requireWorld`. Archiving sets `deleted_at` rather than removing the row, and
 * overwriting or reviving clears it. Names are trimmed and then checked against the live worlds of
 * the same workspace before a world is created or renamed.
 */
import { createDuplicateNameErrorMessage, findDuplicateName, requireEntityName, trimEntityName } from '#schema/entity-names'
import type { JsonRecord } from '#schema/record-reading'
import type { WorldPatch } from '#schema/records/new-world-records'
import type { WorldAssetKind, WorldRecord, WorldSummary } from '#schema/records/world'
import { newEntityId } from '../entity-id'
import { readJsonObject, toJsonText } from '../json-column'
import { timestamp, timestampAfter } from '../timestamp'
import { ACCESSIBLE_WORKSPACES } from '../workspace-scope'
import type { WorldConnection } from './world-connection'

/**
 * Lore and style that are missing or null are stored as {}.
 */
export interface NewWorld {
  workspaceId?: string
  name: string
  lore?: JsonRecord | null
  style?: JsonRecord | null
}

type WorldRow = Omit<WorldRecord, 'lore' | 'style'> & { lore: string; style: string }

const SUMMARY_COLUMNS = `id, workspace_id AS workspaceId, owner_id AS ownerId, name, revision, status,
  created_at AS createdAt, updated_at AS updatedAt`

/**
 * Last changed first. The check for duplicate names also works on this list, so a world that is
 * missing here does not block a name.
 */
export function listWorlds(connection: WorldConnection): WorldSummary[] {
  return connection.scope.all(
    connection.prepare<WorldSummary>(
      `SELECT ${SUMMARY_COLUMNS} FROM worlds
       WHERE deleted_at IS NULL AND workspace_id IN ${ACCESSIBLE_WORKSPACES}
       ORDER BY updated_at DESC`,
    ),
  )
}

/**
 * With `includeDeleted` as 1 the last condition holds for each row; with 0 it comes down to
 * `deleted_at IS NULL`. A world outside the accessible workspaces gives null just like an unknown
 * one, even when archived worlds are included.
 */
export function getWorldRecordByDeletedState(connection: WorldConnection, worldId: string, includeDeleted: boolean): WorldRecord | null {
  const row = connection.scope.get(
    connection.prepare<WorldRow>(
      `SELECT ${SUMMARY_COLUMNS}, lore_json AS lore, style_json AS style FROM worlds
       WHERE id = @worldId AND workspace_id IN ${ACCESSIBLE_WORKSPACES} AND (@includeDeleted OR deleted_at IS NULL)`,
    ),
    { worldId, includeDeleted: Number(includeDeleted) },
  )
  return row ? { ...row, lore: readJsonObject(row.lore), style: readJsonObject(row.style) } : null
}

export function requireWorld(connection: WorldConnection, worldId: string): WorldRecord {
  const world = getWorldRecordByDeletedState(connection, worldId, false)
  if (!world) throw new Error(`World ${worldId} was not found.`)
  return world
}

export function createWorld(connection: WorldConnection, input: NewWorld): WorldRecord {
  const now = timestamp()
  // The workspace has to be known before the name is checked, because names are unique per
  // workspace.
  const workspace = connection.resolveCreationWorkspace(input.workspaceId)
  const name = trimEntityName(input.name)
  assertWorldNameAvailable(connection, workspace.id, name)
  const world: WorldRecord = {
    id: newEntityId('world'),
    workspaceId: workspace.id,
    ownerId: workspace.ownerId,
    name,
    lore: input.lore ?? {},
    style: input.style ?? {},
    revision: 1,
    status: 'draft',
    createdAt: now,
    updatedAt: now,
  }
  insertWorld(connection, world)
  return world
}

/**
 * Stores the record as given, without a check of its name; `createWorld` does that beforehand.
 */
export function insertWorld(connection: WorldConnection, world: WorldRecord): void {
  connection
    .prepare(
      `INSERT INTO worlds (id, workspace_id, owner_id, name, lore_json, style_json, revision, status, created_at, updated_at)
       VALUES (@id, @workspaceId, @ownerId, @name, @lore, @style, @revision, @status, @createdAt, @updatedAt)`,
    )
    .run({ ...world, lore: toJsonText(world.lore), style: toJsonText(world.style) })
}

/** Writes every field but the workspace and owner; an archived world is live again afterwards. */
export function overwriteWorld(connection: WorldConnection, world: Omit<WorldRecord, 'workspaceId' | 'ownerId'>): void {
  connection
    .prepare(
      `UPDATE worlds SET name = @name, lore_json = @lore, style_json = @style, revision = @revision, status = @status,
         created_at = @createdAt, updated_at = @updatedAt, deleted_at = NULL
       WHERE id = @id`,
    )
    .run({ ...world, lore: toJsonText(world.lore), style: toJsonText(world.style) })
}

/**
 * Lore, style and status that are undefined or null keep their present value; an empty object is
 * what empties lore or style. Each call raises the revision by one, even with an empty patch.
 */
export function updateWorld(connection: WorldConnection, worldId: string, patch: WorldPatch): WorldRecord {
  const current = requireWorld(connection, worldId)
  const name = patch.name === undefined ? current.name : trimEntityName(patch.name)
  // The world's own id is left out of the comparison, so it may be given the name that it already
  // has.
  if (patch.name !== undefined) assertWorldNameAvailable(connection, current.workspaceId, name, worldId)
  overwriteWorld(connection, {
    ...current,
    name,
    lore: patch.lore ?? current.lore,
    style: patch.style ?? current.style,
    status: patch.status ?? current.status,
    revision: current.revision + 1,
    updatedAt: timestampAfter(current.updatedAt),
  })
  return requireWorld(connection, worldId)
}

/** The world disappears from every read but keeps its content; storing its bundle brings it back. */
export function archiveWorld(connection: WorldConnection, worldId: string): void {
  // The condition on `deleted_at` keeps the first archive time when the world is archived again.
  connection
    .prepare(`UPDATE worlds SET status = 'archived', updated_at = @now, deleted_at = @now WHERE id = @worldId AND deleted_at IS NULL`)
    .run({ worldId, now: timestamp() })
}

/**
 * Marks a live world as changed without raising its revision. An unknown or archived world is
 * passed over silently.
 */
export function touchWorld(connection: WorldConnection, worldId: string, now = timestamp()): void {
  const live = 'WHERE id = @worldId AND deleted_at IS NULL'
  const world = connection.prepare<{ updatedAt: string }>(`SELECT updated_at AS updatedAt FROM worlds ${live}`).get({ worldId })
  if (world) connection.prepare(`UPDATE worlds SET updated_at = @now ${live}`).run({ worldId, now: timestampAfter(world.updatedAt, now) })
}

/**
 * Expects a trimmed name and throws when it is empty or taken. Archived worlds are not in the
 * list, so their names are free again.
 */
function assertWorldNameAvailable(connection: WorldConnection, workspaceId: string, name: string, excludedId?: string): void {
  requireEntityName('world', name)
  const worlds = listWorlds(connection).filter((world) => world.workspaceId === workspaceId)
  if (findDuplicateName(worlds, name, excludedId)) throw new Error(createDuplicateNameErrorMessage('world', name))
}

interface WorldStanding {
  workspaceId: string
  name: string
  status: string
  deletedAt: string | null
}

/** Whatever workspace it is in, and also when it is archived. */
export function findWorldStanding(connection: WorldConnection, worldId: string): WorldStanding | undefined {
  return connection
    .prepare<WorldStanding>('SELECT workspace_id AS workspaceId, name, status, deleted_at AS deletedAt FROM worlds WHERE id = @worldId')
    .get({ worldId })
}

/**
 * Takes name and status as given and does not check whether the name is free. Lore, style and
 * revision stay as they were when the world was archived.
 */
export function reviveWorld(connection: WorldConnection, worldId: string, name: string, status: string): void {
  connection
    .prepare('UPDATE worlds SET name = @name, status = @status, updated_at = @now, deleted_at = NULL WHERE id = @worldId')
    .run({ worldId, name, status, now: timestamp() })
}

/** Also for an entity that is deleted, while its world is accessible. */
export function worldIdForEntity(connection: WorldConnection, kind: WorldAssetKind, entityId: string): string {
  // A table name cannot be bound as a parameter, so it is built from the kind: 'prop' reads from
  // `props`. An unknown entity and one whose world is archived or not accessible end in the same
  // error.
  const row = connection.prepare<{ worldId: string }>(`SELECT world_id AS worldId FROM ${kind}s WHERE id = @entityId`).get({ entityId })
  if (!row || !getWorldRecordByDeletedState(connection, row.worldId, false)) throw new Error(`${kind}s entity ${entityId} was not found.`)
  return row.worldId
}
