import type { Database } from 'better-sqlite3'
import type { CanvasMediaVersionInput, LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import { readJsonObject } from '../json-column'
import { ACCESSIBLE_WORKSPACES, type AccessibleWorkspaceIds, WorkspaceScope } from '../workspace-scope'

type VersionRow = Omit<LocalCanvasMediaVersion, 'generationSnapshot' | 'isCurrent'> & { generationSnapshot: string; isCurrent: number }

export type EarlierVideo = Pick<LocalCanvasMediaVersion, 'id' | 'windowId' | 'blobHash' | 'createdAt'>

const INSERT_VERSION = `INSERT INTO canvas_media_versions (id, project_id, window_id, media_kind, blob_hash, source, mime_type, size_bytes,
    width, height, duration_seconds, generation_run_id, generation_task_id, generation_key, generation_snapshot_json,
    is_current, created_at)
  VALUES (@id, @projectId, @windowId, @mediaKind, @blobHash, @source, @mimeType, @sizeBytes, @width, @height,
    @durationSeconds, @generationRunId, @generationTaskId, @generationKey, @generationSnapshot, @isCurrent, @createdAt)`

const CLEAR_CURRENT = 'UPDATE canvas_media_versions SET is_current = 0 WHERE project_id = ? AND window_id = ? AND is_current = 1'

/** The images and videos that each canvas node shows and has shown. */
export class CanvasMediaVersionRepository {
  readonly #db: Database
  readonly #accessibleWorkspaceIds: AccessibleWorkspaceIds
  readonly #scope: WorkspaceScope

  constructor(db: Database, accessibleWorkspaceIds: AccessibleWorkspaceIds) {
    this.#db = db
    this.#accessibleWorkspaceIds = accessibleWorkspaceIds
    this.#scope = new WorkspaceScope(accessibleWorkspaceIds)
  }

  /** Newest first. Those of all nodes without a node's id. */
  list(projectId: string, windowId?: string): LocalCanvasMediaVersion[] {
    return this.#scope
      .all(
        this.#db.prepare<unknown[], VersionRow>(
          `SELECT version.id, project_id AS projectId, window_id AS windowId, media_kind AS mediaKind, blob_hash AS blobHash, source,
            mime_type AS mimeType, size_bytes AS sizeBytes, width, height, duration_seconds AS durationSeconds,
            generation_run_id AS generationRunId, generation_task_id AS generationTaskId,
            generation_snapshot_json AS generationSnapshot, is_current AS isCurrent, version.created_at AS createdAt
          FROM canvas_media_versions version JOIN projects ON projects.id = version.project_id
          WHERE project_id = @projectId ${windowId === undefined ? '' : 'AND window_id = @windowId'} AND projects.workspace_id IN ${ACCESSIBLE_WORKSPACES}
          ORDER BY version.created_at DESC, version.id DESC`,
        ),
        { projectId, windowId },
      )
      .map(toVersion)
  }

  /** Newest first, without how they were made, which is most of what is stored of them. The caller has checked the project. */
  listEarlierVideos(projectId: string): EarlierVideo[] {
    return this.#db
      .prepare<[string], EarlierVideo>(
        `SELECT id, window_id AS windowId, blob_hash AS blobHash, created_at AS createdAt FROM canvas_media_versions
        WHERE project_id = ? AND media_kind = 'video' AND NOT is_current ORDER BY created_at DESC, id DESC`,
      )
      .all(projectId)
  }

  /** Adds a version, or updates the one that the same run or blob made before, and makes it the one that the node shows. */
  upsert(input: CanvasMediaVersionInput): LocalCanvasMediaVersion {
    const { projectId, windowId } = input
    this.upsertAll(projectId, [input])
    const stored = this.list(projectId, windowId).find((version) => version.isCurrent)
    if (!stored) throw new Error('Canvas media version could not be stored.')
    return stored
  }

  /** The same for the versions of a whole project, one after the other. Answers their ids. */
  upsertAll(projectId: string, inputs: readonly CanvasMediaVersionInput[]): string[] {
    this.#requireProject(projectId)
    const clearCurrent = this.#db.prepare(CLEAR_CURRENT)
    const upsert = this.#db.prepare(
      `${INSERT_VERSION}
      ON CONFLICT (project_id, window_id, media_kind, generation_key) DO UPDATE SET blob_hash = excluded.blob_hash,
        source = excluded.source, mime_type = excluded.mime_type, size_bytes = excluded.size_bytes, width = excluded.width,
        height = excluded.height, duration_seconds = excluded.duration_seconds,
        generation_task_id = excluded.generation_task_id, generation_snapshot_json = excluded.generation_snapshot_json,
        is_current = 1
      RETURNING id`,
    )
    const store = (input: CanvasMediaVersionInput) => {
      const { windowId, mediaKind, generationRunId, blobHash } = input
      const generationKey = generationRunId ? `run:${generationRunId}` : `blob:${blobHash}`
      const id = createVersionId(projectId, windowId, mediaKind, generationKey)
      const generationSnapshot = JSON.stringify(input.generationSnapshot)
      clearCurrent.run(projectId, windowId)
      return upsert.pluck().get({ ...input, projectId, id, generationKey, isCurrent: 1, generationSnapshot }) as string
    }
    return this.#db.transaction(() => inputs.map(store))()
  }

  /**
   * Adds a version from a backup, unless the node has that medium already. It only becomes the current one when the node
   * shows it and has no other. `isWanted` is asked with the id that it would get, which is also the answer when it was added.
   */
  insertRecovered(input: CanvasMediaVersionInput, isShown: boolean, isWanted: (id: string) => boolean): string | null {
    const { projectId, windowId, mediaKind, blobHash, generationRunId } = input
    const present = this.list(projectId, windowId)
    const ownKey = generationRunId ? `run:${generationRunId}` : `blob:${blobHash}`
    const ownId = createVersionId(projectId, windowId, mediaKind, ownKey)
    const generationKey = present.some((version) => version.id === ownId && version.blobHash !== blobHash) ? `recovery:${blobHash}` : ownKey
    const id = createVersionId(projectId, windowId, mediaKind, generationKey)
    if (!isWanted(id) || present.some((version) => version.mediaKind === mediaKind && version.blobHash === blobHash)) return null
    const isCurrent = Number(isShown && !present.some((version) => version.isCurrent))
    const { changes } = this.#db
      .prepare(`${INSERT_VERSION} ON CONFLICT DO NOTHING`)
      .run({ ...input, id, generationKey, generationSnapshot: JSON.stringify(input.generationSnapshot), isCurrent })
    return changes > 0 ? id : null
  }

  /** Lets the node show one of its versions again. */
  activate({ projectId, windowId, versionId }: { projectId: string; windowId: string; versionId: string }): LocalCanvasMediaVersion {
    const version = this.list(projectId, windowId).find(({ id }) => id === versionId)
    if (!version) throw new Error(`Canvas media version ${versionId} was not found.`)
    this.#db.transaction(() => {
      this.#clearCurrent(projectId, windowId)
      this.#db.prepare('UPDATE canvas_media_versions SET is_current = 1 WHERE id = ?').run(versionId)
    })()
    return { ...version, isCurrent: true }
  }

  /** The nodes that have versions, deleted ones included. */
  listWindowIds(projectId: string): string[] {
    this.#requireProject(projectId)
    return this.#db
      .prepare<[string], string>('SELECT DISTINCT window_id FROM canvas_media_versions WHERE project_id = ?')
      .pluck()
      .all(projectId)
  }

  /** Before its nodes show something else. The caller has checked that the project is accessible. */
  clearCurrentOfProject(projectId: string): void {
    this.#db.prepare('UPDATE canvas_media_versions SET is_current = 0 WHERE project_id = ? AND is_current = 1').run(projectId)
  }

  #requireProject(projectId: string): void {
    if (this.#accessibleWorkspaceIds().length === 0) throw new Error('No accessible workspace is available.')
    const project = this.#scope.get(
      this.#db.prepare(`SELECT 1 FROM projects WHERE id = @projectId AND workspace_id IN ${ACCESSIBLE_WORKSPACES}`),
      { projectId },
    )
    if (!project) throw new Error(`Project ${projectId} was not found.`)
  }

  #clearCurrent(projectId: string, windowId: string): void {
    this.#db.prepare(CLEAR_CURRENT).run(projectId, windowId)
  }
}

/** The same run or blob gives the same id, here and in the migration that renamed older versions. */
function createVersionId(...parts: string[]): string {
  return `canvas_media_version_key_${parts.map((part) => Buffer.from(part).toString('hex')).join('_')}`
}

function toVersion(row: VersionRow): LocalCanvasMediaVersion {
  return { ...row, generationSnapshot: readJsonObject(row.generationSnapshot), isCurrent: row.isCurrent === 1 }
}
