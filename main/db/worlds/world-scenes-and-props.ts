/*
 * Reads and writes scenes and props with one set of functions, in which the kind picks the table.
 * Creating and revising write the row and touch its world in one transaction, while the bare
 * insert leaves the world and the name check to its caller. An update reads the current record,
 * applies the patch in memory and goes on to a new revision only if the result differs. One JSON
 * column holds both the metadata and the earlier texts, which are packed on writing and taken
 * apart on reading.
 */
import { trimEntityName } from '#schema/entity-names'
import { isEqual } from '#schema/is-equal'
import type { NewSceneOrProp } from '#schema/records/new-world-records'
import type { SceneRecord } from '#schema/records/world'
import { deriveEntityId, newEntityId } from '../entity-id'
import { timestamp } from '../timestamp'
import { readFactsColumn, toFactsColumn } from './asset-facts'
import { assertWorldAssetNameAvailable, IS_ACTIVE, tablesOf } from './world-assets'
import type { WorldConnection } from './world-connection'
import { requireWorld, touchWorld } from './world-records'

/** Scenes and props are alike but for their tables. */
export type SceneOrProp = 'scene' | 'prop'

/**
 * In a row the metadata is still JSON text, and the earlier texts are inside it because they have
 * no column of their own.
 */
type SceneRow = Omit<SceneRecord, 'metadata' | 'earlierTexts'> & { metadata: string }

const COLUMNS = `id, world_id AS worldId, name, description, metadata_json AS metadata, revision, status,
  created_at AS createdAt, updated_at AS updatedAt`

/**
 * An unknown world gives an empty list here, as the world itself isn't looked up.
 */
export function listScenesOrProps(connection: WorldConnection, kind: SceneOrProp, worldId: string): SceneRecord[] {
  return connection
    .prepare<SceneRow>(`SELECT ${COLUMNS} FROM ${tablesOf(kind).entities} WHERE world_id = @worldId AND ${IS_ACTIVE} ORDER BY name`)
    .all({ worldId })
    .map(toSceneRecord)
}

export function requireSceneOrProp(connection: WorldConnection, kind: SceneOrProp, entityId: string): SceneRecord {
  const { entities, label } = tablesOf(kind)
  const row = connection.prepare<SceneRow>(`SELECT ${COLUMNS} FROM ${entities} WHERE id = @entityId AND ${IS_ACTIVE}`).get({ entityId })
  if (!row) throw new Error(`${label} ${entityId} was not found.`)
  // Called for its check alone; the world that belongs to the row isn't used further.
  requireWorld(connection, row.worldId)
  return toSceneRecord(row)
}

export function createSceneOrProp(connection: WorldConnection, kind: SceneOrProp, worldId: string, input: NewSceneOrProp): SceneRecord {
  requireWorld(connection, worldId)
  const name = trimEntityName(input.name)
  // The check gets the trimmed name, which is also the one stored.
  assertWorldAssetNameAvailable(connection, worldId, name)
  // One time serves for the creation, the update and the touch of the world, so the three agree.
  const now = timestamp()
  const record: SceneRecord = {
    id: input.derivedFrom ? deriveEntityId(connection.db, kind, input.derivedFrom) : newEntityId(kind),
    worldId,
    name,
    description: input.description ?? null,
    metadata: input.metadata ?? {},
    revision: 1,
    status: input.status ?? 'draft',
    createdAt: now,
    updatedAt: now,
  }
  return connection.transaction(() => {
    insertSceneOrProp(connection, kind, record)
    touchWorld(connection, worldId, now)
    return record
  })
}

/** In a patch an absent field stays; null clears the description. One that says nothing new changes nothing. */
export function updateSceneOrProp(
  connection: WorldConnection,
  kind: SceneOrProp,
  entityId: string,
  patch: Partial<NewSceneOrProp>,
): SceneRecord {
  const current = requireSceneOrProp(connection, kind, entityId)
  // The comparison comes after the patch is applied, so a name is trimmed before it counts as a
  // change. A scene called Pier at revision 4 that is patched with the name Pier comes back at
  // revision 4; with another name it goes to 5.
  return isEqual(applyPatch(connection, current, patch), current) ? current : reviseSceneOrProp(connection, kind, entityId, patch)
}

/** The same with a new revision in any case: what is attached to the scene or prop has changed. */
export function reviseSceneOrProp(
  connection: WorldConnection,
  kind: SceneOrProp,
  entityId: string,
  patch: Partial<NewSceneOrProp> = {},
): SceneRecord {
  // The record is read again even after updateSceneOrProp has read it, since this function is also
  // called directly.
  const current = requireSceneOrProp(connection, kind, entityId)
  const { name, description, metadata, status } = applyPatch(connection, current, patch)
  const now = timestamp()
  return connection.transaction(() => {
    // The revision is raised from the stored value within the statement. The current record is
    // handed to toFactsColumn beside the new metadata, because the column being overwritten also
    // holds what is kept from earlier.
    connection
      .prepare(
        `UPDATE ${tablesOf(kind).entities} SET name = @name, description = @description, metadata_json = @metadata, status = @status,
           revision = revision + 1, updated_at = @now
         WHERE id = @entityId AND ${IS_ACTIVE}`,
      )
      .run({ entityId, name, description, metadata: toFactsColumn(metadata, current), status, now })
    touchWorld(connection, current.worldId, now)
    // Reading the row back returns the raised revision and the new time as they were stored.
    return requireSceneOrProp(connection, kind, entityId)
  })
}

function applyPatch(connection: WorldConnection, current: SceneRecord, patch: Partial<NewSceneOrProp>): SceneRecord {
  const name = patch.name === undefined ? current.name : trimEntityName(patch.name)
  // The entity's own id is passed along so that its present name isn't taken for a clash. A patch
  // without a name skips the check.
  if (patch.name !== undefined) assertWorldAssetNameAvailable(connection, current.worldId, name, current.id)
  // Metadata is replaced whole, not merged: { a: 1, b: 2 } patched with { a: 3 } becomes { a: 3 }.
  return {
    ...current,
    name,
    description: patch.description === undefined ? current.description : patch.description,
    metadata: patch.metadata ?? current.metadata,
    status: patch.status ?? current.status,
  }
}

/**
 * The earlier texts are split off the record and packed into the metadata column. The id, revision
 * and times are stored as given, so a record made elsewhere keeps its own.
 */
export function insertSceneOrProp(connection: WorldConnection, kind: SceneOrProp, { earlierTexts, ...record }: SceneRecord): void {
  connection
    .prepare(
      `INSERT INTO ${tablesOf(kind).entities}
         (id, world_id, name, description, metadata_json, revision, status, created_at, updated_at)
       VALUES (@id, @worldId, @name, @description, @metadata, @revision, @status, @createdAt, @updatedAt)`,
    )
    .run({ ...record, metadata: toFactsColumn(record.metadata, { earlierTexts }) })
}

function toSceneRecord(row: SceneRow): SceneRecord {
  const { facts: metadata, kept } = readFactsColumn(row.metadata)
  // The order of the spreads matters: metadata comes last so that the parsed facts replace the
  // JSON text from the row.
  return { ...row, ...kept, metadata }
}
