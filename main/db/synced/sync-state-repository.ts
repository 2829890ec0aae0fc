import type { Database } from 'better-sqlite3'
import type { PersonalSyncConflict, SyncEntityKey } from '#schema/records/sync-operation'
import { timestamp } from '../timestamp'

export interface EntitySyncState {
  /** The cloud's revision that the local content is based on; null when it was never synced. */
  serverRevision: number | null
  dirty: boolean
}

const OF_ENTITY = 'workspace_id = @workspaceId AND entity_type = @entityType AND entity_id = @entityId'

/** How far a workspace and each of its entities have come with the cloud, and which worlds have a personal copy. */
export class SyncStateRepository {
  readonly #db: Database

  constructor(db: Database) {
    this.#db = db
  }

  /** The highest revision that was pulled; 0 before the first pull. */
  getSyncCursor(workspaceId: string): number {
    const select = `SELECT last_server_revision FROM sync_cursors WHERE scope_type = 'workspace' AND scope_id = ?`
    return this.#db.prepare<[string], number>(select).pluck().get(workspaceId) ?? 0
  }

  setSyncCursor(workspaceId: string, revision: number): void {
    this.#db
      .prepare(`INSERT OR REPLACE INTO sync_cursors (scope_type, scope_id, last_server_revision, updated_at) VALUES ('workspace', ?, ?, ?)`)
      .run(workspaceId, revision, timestamp())
    this.#db.prepare('DELETE FROM sent_revisions WHERE workspace_id = ? AND server_revision <= ?').run(workspaceId, revision)
  }

  /** The revisions behind the cursor that this device has sent or taken in, in their order. */
  listKnownRevisions(workspaceId: string): number[] {
    return this.#db
      .prepare<[object], number>(
        `SELECT server_revision FROM workspace_entity_sync_state WHERE workspace_id = @workspaceId AND server_revision > @cursor
        UNION SELECT server_revision FROM sent_revisions WHERE workspace_id = @workspaceId AND server_revision > @cursor
        ORDER BY server_revision`,
      )
      .pluck()
      .all({ workspaceId, cursor: this.getSyncCursor(workspaceId) })
  }

  getEntityState(entity: SyncEntityKey): EntitySyncState {
    const row = this.#db
      .prepare<[object], { serverRevision: number | null; dirty: number }>(
        `SELECT server_revision AS serverRevision, dirty FROM workspace_entity_sync_state WHERE ${OF_ENTITY}`,
      )
      .get(entity)
    return { serverRevision: row?.serverRevision ?? null, dirty: row?.dirty === 1 }
  }

  isBeingPushed(entity: SyncEntityKey): boolean {
    return this.#db.prepare(`SELECT 1 FROM sync_operations WHERE ${OF_ENTITY} AND status = 'pushing'`).get(entity) !== undefined
  }

  /** Oldest first, each with whatever its local snapshot holds as the name. */
  listOpenConflicts(workspaceId: string) {
    return this.#db
      .prepare<[string], Omit<PersonalSyncConflict, 'name' | 'localOperationId'> & { name: unknown }>(
        `SELECT id, entity_type AS entityType, entity_id AS entityId, server_revision AS serverRevision,
          CASE WHEN json_valid(local_payload_json)
            THEN local_payload_json ->> iif(entity_type = 'world', '$.bundle.world.name', '$.project.name') END AS name
        FROM sync_conflicts WHERE workspace_id = ? AND status = 'unresolved' AND entity_type IN ('world', 'project')
        ORDER BY created_at, rowid`,
      )
      .all(workspaceId)
  }

  getWorldCopyId(ownerId: string, sourceWorldId: string): string | null {
    const select = 'SELECT target_world_id FROM personal_world_forks WHERE owner_id = ? AND source_world_id = ?'
    return this.#db.prepare<[string, string], string>(select).pluck().get(ownerId, sourceWorldId) ?? null
  }

  recordWorldCopy(ownerId: string, sourceWorldId: string, targetWorldId: string): void {
    const now = timestamp()
    this.#db
      .prepare(
        `INSERT INTO personal_world_forks (owner_id, source_world_id, target_world_id, created_at, updated_at) VALUES (?, ?, ?, ?, ?)
         ON CONFLICT (owner_id, source_world_id) DO UPDATE SET target_world_id = excluded.target_world_id, updated_at = excluded.updated_at`,
      )
      .run(ownerId, sourceWorldId, targetWorldId, now, now)
  }
}
