/*
 * Stores workspaces and answers which of them a user may see. The lookups by user all run through
 * one list query, so the rule for access stands in a single place. The two `ensure` methods return
 * an existing workspace or create it through the shared insert, and may be called repeatedly.
 * Every read leaves out workspaces marked as deleted.
 */
import type { Database, Statement } from 'better-sqlite3'
import { LOCAL_SHARED_WORKSPACE_ID, type Workspace } from '#schema/records/workspace'
import { timestamp } from './timestamp'

/**
 * The aliases give a row the shape of `Workspace`, so reads and the insert's RETURNING need no
 * mapping. A new field of the record has to be added here as well.
 */
const COLUMNS = `id, kind, owner_id AS ownerId, team_id AS teamId, name, sync_mode AS syncMode, remote_id AS remoteId,
  local_revision AS localRevision, server_revision AS serverRevision, sync_status AS syncStatus,
  created_at AS createdAt, updated_at AS updatedAt`

/**
 * Written as JSON into the owner's membership when it is created; a change here doesn't reach
 * memberships that exist already.
 */
const OWNER_PERMISSIONS = [
  'workspace.read',
  'workspace.write',
  'workspace.delete',
  'asset.read',
  'asset.write',
  'generation.run',
  'sync.push',
  'sync.pull',
  'billing.manage',
]

const LIST_ACCESSIBLE = `SELECT ${COLUMNS} FROM workspaces
  WHERE deleted_at IS NULL AND (
    (kind = 'local_shared' AND id = @localScopeId)
    OR (kind = 'personal' AND owner_id = @userId)
    OR id IN (
      SELECT workspace_id FROM workspace_memberships
      WHERE principal_type = 'user' AND principal_id = @userId AND status = 'active' AND deleted_at IS NULL
    )
  )
  ORDER BY CASE kind WHEN 'local_shared' THEN 0 WHEN 'personal' THEN 1 ELSE 2 END, updated_at DESC`

export class WorkspaceRepository {
  readonly #db: Database
  /** Nearly every operation of the store asks what it may see, most of them several times. */
  #listAccessible?: Statement<unknown[], Workspace>

  constructor(db: Database) {
    this.#db = db
  }

  getById(workspaceId: string): Workspace | null {
    return (
      this.#db.prepare<unknown[], Workspace>(`SELECT ${COLUMNS} FROM workspaces WHERE id = ? AND deleted_at IS NULL`).get(workspaceId) ??
      null
    )
  }

  /** What a user may see: the active local scope and, when signed in, the personal workspace and every membership. */
  listAccessible(userId: string | null, localScopeId = LOCAL_SHARED_WORKSPACE_ID): Workspace[] {
    // Prepared at the first call and kept, since the SQL never changes and only the parameters do.
    this.#listAccessible ??= this.#db.prepare<unknown[], Workspace>(LIST_ACCESSIBLE)
    // `||` rather than `??`: an empty user id counts as signed out too.
    return this.#listAccessible.all({ userId: userId || null, localScopeId })
  }

  getAccessible(workspaceId: string, userId: string | null): Workspace | null {
    // No local scope is passed on, so of the local workspaces just the shared one can be found
    // here.
    return this.listAccessible(userId).find((workspace) => workspace.id === workspaceId) ?? null
  }

  requireAccessible(workspaceId: string, userId: string | null): Workspace {
    const workspace = this.getAccessible(workspaceId, userId)
    if (!workspace) throw new Error(`Workspace ${workspaceId} is not accessible.`)
    return workspace
  }

  ensureLocal(workspaceId: string): Workspace {
    const existing = this.getById(workspaceId)
    if (existing) {
      // Returning a workspace of another kind would let a caller treat somebody's personal or team
      // content as local.
      if (existing.kind !== 'local_shared') throw new Error('Invalid local Workspace scope.')
      return existing
    }
    return this.#insert({ id: workspaceId, kind: 'local_shared', ownerId: null, name: 'Local', syncMode: 'local_only', now: timestamp() })
  }

  ensurePersonal(userId: string): Workspace {
    // Looked up by owner and kind, not by the id that the insert below would build.
    const existing = this.#db
      .prepare<unknown[], Workspace>(`SELECT ${COLUMNS} FROM workspaces WHERE kind = 'personal' AND owner_id = ? AND deleted_at IS NULL`)
      .get(userId)
    if (existing) {
      if (existing.syncMode === 'automatic') return existing
      // Leaves `updated_at` alone; the returned object is patched to match instead of being read
      // again.
      this.#db.prepare(`UPDATE workspaces SET sync_mode = 'automatic' WHERE id = ?`).run(existing.id)
      return { ...existing, syncMode: 'automatic' }
    }
    // Workspace and owner's membership are written together. If the second insert failed alone,
    // the next call would find the workspace, return early and never add the membership.
    return this.#db.transaction(() => {
      const now = timestamp()
      const id = `workspace_personal_${userId}`
      const workspace = this.#insert({ id, kind: 'personal', ownerId: userId, name: 'Personal', syncMode: 'automatic', now })
      this.#db
        .prepare(
          `INSERT INTO workspace_memberships
             (workspace_id, principal_type, principal_id, role, permissions_json, status, created_at, updated_at)
           VALUES (@id, 'user', @userId, 'owner', @permissions, 'active', @now, @now)`,
        )
        .run({ id, userId, permissions: JSON.stringify(OWNER_PERMISSIONS), now })
      return workspace
    })()
  }

  /**
   * One `now` fills both timestamps, and `ensurePersonal` uses the same value for the membership.
   * RETURNING also brings back columns that the insert doesn't set, such as the local revision.
   */
  #insert(workspace: Pick<Workspace, 'id' | 'kind' | 'ownerId' | 'name' | 'syncMode'> & { now: string }): Workspace {
    return this.#db
      .prepare<unknown[], Workspace>(
        `INSERT INTO workspaces (id, kind, owner_id, name, sync_mode, sync_status, created_at, updated_at)
         VALUES (@id, @kind, @ownerId, @name, @syncMode, 'local', @now, @now)
         RETURNING ${COLUMNS}`,
      )
      .get(workspace) as Workspace
  }
}
