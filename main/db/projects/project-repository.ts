import { randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import { createDuplicateNameErrorMessage, findDuplicateName, requireEntityName, trimEntityName } from '#schema/entity-names'
import { type LocalProject, PROJECT_DOCUMENT_STORAGE_PREFIX } from '#schema/records/project'
import { timestamp, timestampAfter } from '../timestamp'
import { ACCESSIBLE_WORKSPACES, type AccessibleWorkspaceIds, WorkspaceScope } from '../workspace-scope'

const COLUMNS = `id, workspace_id AS workspaceId, name, document_storage_key AS documentStorageKey,
  active_world_id AS activeWorldId, created_at AS createdAt, updated_at AS updatedAt`

const CLEAR_ACTIVE_WORLD = `UPDATE projects
  SET active_world_id = NULL, active_show_id = NULL, active_episode_id = NULL, updated_at = max(updated_at, @now)`

type StoredProject = LocalProject & { deletedAt: string | null }

/** What a project had open of a world. The recycle bin keeps these records, so their names stay as they are. */
export interface WorldProjectBinding {
  id: string
  active_show_id: string | null
  active_episode_id: string | null
}

interface BoundWorld {
  id: string
  workspaceId: string
}

export class ProjectRepository {
  readonly #db: Database
  readonly #scope: WorkspaceScope
  readonly #creationWorkspaceId: () => string

  constructor(db: Database, accessibleWorkspaceIds: AccessibleWorkspaceIds, creationWorkspaceId: () => string) {
    this.#db = db
    this.#scope = new WorkspaceScope(accessibleWorkspaceIds)
    this.#creationWorkspaceId = creationWorkspaceId
  }

  list(): LocalProject[] {
    return this.#scope.all(
      this.#db.prepare<unknown[], LocalProject>(
        `SELECT ${COLUMNS} FROM projects
         WHERE deleted_at IS NULL AND workspace_id IN ${ACCESSIBLE_WORKSPACES}
         ORDER BY updated_at DESC`,
      ),
    )
  }

  get(projectId: string): LocalProject | null {
    const project = this.#scope.get(
      this.#db.prepare<unknown[], LocalProject>(
        `SELECT ${COLUMNS} FROM projects
         WHERE id = @projectId AND deleted_at IS NULL AND workspace_id IN ${ACCESSIBLE_WORKSPACES}`,
      ),
      { projectId },
    )
    return project ?? null
  }

  /** Whatever workspace it is in, and also when it is in the recycle bin. */
  getIncludingDeleted(projectId: string): StoredProject | null {
    const select = this.#db.prepare<unknown[], StoredProject>(`SELECT ${COLUMNS}, deleted_at AS deletedAt FROM projects WHERE id = ?`)
    return select.get(projectId) ?? null
  }

  /** In any workspace, or in the recycle bin. */
  hasAny(): boolean {
    return this.#db.prepare('SELECT 1 FROM projects').get() !== undefined
  }

  requireAccessible(projectId: string): LocalProject {
    const project = this.get(projectId)
    if (!project) throw new Error(`Project ${projectId} was not found.`)
    return project
  }

  create(name: string, workspaceId?: string): LocalProject {
    const now = timestamp()
    const id = randomUUID()
    const trimmed = trimEntityName(name)
    this.assertNameAvailable(trimmed)
    const project: LocalProject = {
      id,
      workspaceId: workspaceId ?? this.#creationWorkspaceId(),
      name: trimmed,
      documentStorageKey: PROJECT_DOCUMENT_STORAGE_PREFIX + id,
      activeWorldId: null,
      createdAt: now,
      updatedAt: now,
    }
    this.upsert(project)
    return project
  }

  rename(projectId: string, name: string): LocalProject {
    const trimmed = trimEntityName(name)
    this.assertNameAvailable(trimmed, projectId)
    return this.#update(projectId, 'name = @name', { name: trimmed })
  }

  touch(projectId: string): LocalProject {
    return this.#update(projectId)
  }

  setActiveWorldId(projectId: string, worldId: string | null): LocalProject {
    return this.#update(projectId, 'active_world_id = @worldId', { worldId })
  }

  listWorldBindings({ id, workspaceId }: BoundWorld, { includeArchived }: { includeArchived: boolean }): WorldProjectBinding[] {
    return this.#db
      .prepare<[object], WorldProjectBinding>(
        `SELECT id, active_show_id, active_episode_id FROM projects
         WHERE active_world_id = @id AND workspace_id = @workspaceId AND (deleted_at IS NULL OR @includeArchived)`,
      )
      .all({ id, workspaceId, includeArchived: Number(includeArchived) })
  }

  /** Projects that have turned to another world meanwhile keep it; returns the ids of the others. */
  restoreWorldBindings(
    world: BoundWorld,
    bindings: readonly WorldProjectBinding[],
    { includeArchived }: { includeArchived: boolean },
  ): string[] {
    const bind = this.#db.prepare(
      `UPDATE projects SET active_world_id = @worldId, active_show_id = @showId, active_episode_id = @episodeId, updated_at = max(updated_at, @now)
       WHERE id = @id AND workspace_id = @workspaceId AND active_world_id IS NULL AND (deleted_at IS NULL OR @includeArchived)`,
    )
    const shared = { worldId: world.id, workspaceId: world.workspaceId, now: timestamp(), includeArchived: Number(includeArchived) }
    return bindings.flatMap(({ id, active_show_id: showId, active_episode_id: episodeId }) =>
      bind.run({ ...shared, id, showId, episodeId }).changes > 0 ? [id] : [],
    )
  }

  /** Unbinds a world from every accessible project, those in the recycle bin included; returns the projects' ids. */
  clearActiveWorldReferences(worldId: string): string[] {
    return this.#scope
      .all(
        this.#db.prepare<unknown[], { id: string }>(
          `${CLEAR_ACTIVE_WORLD} WHERE active_world_id = @worldId AND workspace_id IN ${ACCESSIBLE_WORKSPACES} RETURNING id`,
        ),
        { worldId, now: timestamp() },
      )
      .map((project) => project.id)
  }

  /** Start-up repair over every workspace: unbinds worlds that are gone or in the recycle bin. */
  clearDanglingActiveWorldReferences(): string[] {
    return this.#db
      .prepare<unknown[], { id: string }>(
        `${CLEAR_ACTIVE_WORLD}
         WHERE active_world_id IS NOT NULL
           AND NOT EXISTS (SELECT 1 FROM worlds WHERE worlds.id = projects.active_world_id AND worlds.deleted_at IS NULL)
         RETURNING id`,
      )
      .all({ now: timestamp() })
      .map((project) => project.id)
  }

  /** Moves the project to the recycle bin; all that belongs to it stays. */
  archive(projectId: string): void {
    this.requireAccessible(projectId)
    this.#db.prepare('UPDATE projects SET deleted_at = ? WHERE id = ?').run(timestamp(), projectId)
  }

  restore(project: LocalProject): void {
    if (this.get(project.id)) throw new Error('The project is already active.')
    this.assertNameAvailable(project.name, project.id)
    this.#db.transaction(() => {
      this.upsert(project)
      this.#db.prepare('UPDATE projects SET deleted_at = NULL WHERE id = ?').run(project.id)
    })()
  }

  delete(projectId: string): void {
    this.requireAccessible(projectId)
    this.deleteIncludingArchived(projectId)
  }

  /** The caller has checked that its workspace is accessible. */
  deleteIncludingArchived(projectId: string): void {
    this.#db.prepare('DELETE FROM projects WHERE id = ?').run(projectId)
  }

  /** Writes a whole record; a project in the recycle bin stays there. */
  upsert(project: LocalProject): void {
    this.#scope.requireAccessible(project.workspaceId)
    const written = this.#db
      .prepare(
        `INSERT INTO projects (id, workspace_id, name, document_storage_key, active_world_id, created_at, updated_at)
         VALUES (@id, @workspaceId, @name, @documentStorageKey, @activeWorldId, @createdAt, @updatedAt)
         ON CONFLICT (id) DO UPDATE SET
           name = excluded.name, document_storage_key = excluded.document_storage_key,
           active_world_id = excluded.active_world_id, created_at = excluded.created_at, updated_at = excluded.updated_at
         WHERE projects.workspace_id = excluded.workspace_id`,
      )
      .run(project)
    if (written.changes === 0) throw new Error(`Project ${project.id} belongs to another Workspace.`)
  }

  assertNameAvailable(name: string, excludedProjectId?: string): void {
    requireEntityName('project', name)
    if (findDuplicateName(this.list(), name, excludedProjectId)) throw new Error(createDuplicateNameErrorMessage('project', name))
  }

  #update(projectId: string, assignment?: string, values: Record<string, unknown> = {}): LocalProject {
    const now = timestampAfter(this.requireAccessible(projectId).updatedAt)
    const assignments = [assignment, 'updated_at = @now'].filter(Boolean).join(', ')
    this.#db.prepare(`UPDATE projects SET ${assignments} WHERE id = @projectId`).run({ ...values, projectId, now })
    return this.requireAccessible(projectId)
  }
}
