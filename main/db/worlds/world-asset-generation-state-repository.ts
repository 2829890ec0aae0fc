/*
 * Stores the latest generation state of each world asset, one row per world, kind and entity id.
 * Reports come in through `upsert`, which compares them with the stored row so that late progress
 * can't undo a newer state, while `restore` only fills a gap. Both write through `#insert` and
 * differ in what happens on a conflict. Reads parse the JSON column back into an object, and lists
 * start with the latest update.
 */
import type { Database } from 'better-sqlite3'
import { compareGenerationStateOrder } from '#schema/records/generation-state-order'
import type { WorldAssetGenerationState, WorldAssetKind } from '#schema/records/world'
import { readJsonObject, toJsonText } from '../json-column'
import { timestamp } from '../timestamp'

type StateRow = Omit<WorldAssetGenerationState, 'state'> & { state: string }

const SELECT_STATES = `SELECT world_id AS worldId, entity_type AS entityType, entity_id AS entityId,
  source_project_id AS sourceProjectId, source_window_id AS sourceWindowId, state_json AS state, updated_at AS updatedAt
  FROM world_asset_generation_states`

const IS_ENTITY = 'world_id = @worldId AND entity_type = @entityType AND entity_id = @entityId'

/**
 * True for a queued or generating run whose project is deleted or has no row. Unreadable JSON or a
 * missing status gives NULL, and NOT NULL is NULL again, which would drop the row from
 * `listFollowed`; `coalesce` turns it into FALSE, so the row stays listed. The `json_valid` check
 * comes first because `->>` raises an error on malformed JSON.
 */
const IS_LEFT_BEHIND = `coalesce(
  CASE WHEN json_valid(state_json) THEN state_json ->> '$.status' END IN ('queued', 'generating')
  AND source_project_id IS NOT NULL AND source_project_id NOT IN (SELECT id FROM projects WHERE deleted_at IS NULL), FALSE)`

export class WorldAssetGenerationStateRepository {
  readonly #db: Database

  constructor(db: Database) {
    this.#db = db
  }

  list(worldId: string): WorldAssetGenerationState[] {
    return this.#list(worldId, 'TRUE')
  }

  /** Without the runs of deleted projects, which would never end. They count again when their project comes back. */
  listFollowed(worldId: string): WorldAssetGenerationState[] {
    return this.#list(worldId, `NOT ${IS_LEFT_BEHIND}`)
  }

  get(worldId: string, entityType: WorldAssetKind, entityId: string): WorldAssetGenerationState | null {
    const row = this.#db.prepare<unknown[], StateRow>(`${SELECT_STATES} WHERE ${IS_ENTITY}`).get({ worldId, entityType, entityId })
    return row ? toGenerationState(row) : null
  }

  /** Keeps and returns the stored state when the given one is older. */
  upsert(input: Omit<WorldAssetGenerationState, 'updatedAt'>): WorldAssetGenerationState {
    const stored = this.get(input.worldId, input.entityType, input.entityId)
    // Only a strictly older state is turned away. An equal one is written again with a new time,
    // window and project.
    if (stored && compareGenerationStateOrder(input.state, stored.state) < 0) return stored
    const next = { ...input, updatedAt: timestamp() }
    this.#insert(
      next,
      `DO UPDATE SET source_project_id = excluded.source_project_id, source_window_id = excluded.source_window_id,
         state_json = excluded.state_json, updated_at = excluded.updated_at`,
    )
    return next
  }

  /** Puts a kept state back, unless the asset has got one since. */
  restore(state: WorldAssetGenerationState): void {
    // The state keeps its own `updatedAt`, so it returns to its former place in the lists.
    this.#insert(state, 'DO NOTHING')
  }

  delete(worldId: string, entityType: WorldAssetKind, entityId: string): void {
    this.#db.prepare(`DELETE FROM world_asset_generation_states WHERE ${IS_ENTITY}`).run({ worldId, entityType, entityId })
  }

  /**
   * `condition` becomes part of the SQL text, so it must be one of this class's constants and
   * never a value from a caller.
   */
  #list(worldId: string, condition: string): WorldAssetGenerationState[] {
    return this.#db
      .prepare<unknown[], StateRow>(`${SELECT_STATES} WHERE world_id = @worldId AND ${condition} ORDER BY updated_at DESC`)
      .all({ worldId })
      .map(toGenerationState)
  }

  /**
   * `onConflict` is SQL text too; it decides what happens when the asset already has a row.
   */
  #insert(state: WorldAssetGenerationState, onConflict: string): void {
    this.#db
      .prepare(
        `INSERT INTO world_asset_generation_states
           (world_id, entity_type, entity_id, source_project_id, source_window_id, state_json, updated_at)
         VALUES (@worldId, @entityType, @entityId, @sourceProjectId, @sourceWindowId, @state, @updatedAt)
         ON CONFLICT (world_id, entity_type, entity_id) ${onConflict}`,
      )
      .run({ ...state, state: toJsonText(state.state) })
  }
}

function toGenerationState(row: StateRow): WorldAssetGenerationState {
  return { ...row, state: readJsonObject(row.state) }
}
