import { rmSync } from 'node:fs'
import { resolve } from 'node:path'
import { isRecord, toList } from '#schema/record-reading'
import { collectSyncBlobHashes } from './collect-blob-hashes'
import type { StoreCore } from './store-core'

const LIVE_WORLDS = 'SELECT id FROM worlds WHERE deleted_at IS NULL'
const LIVE_PROJECTS = 'SELECT id FROM projects WHERE deleted_at IS NULL'

/** The rows, of all accounts, whose blobs live content shows or may show again. */
const LIVE_ROWS = [
  'SELECT * FROM worlds WHERE deleted_at IS NULL',
  ...['character', 'scene', 'prop'].flatMap((kind) => {
    const entities = `FROM ${kind}s WHERE deleted_at IS NULL AND world_id IN (${LIVE_WORLDS})`
    return [`SELECT * ${entities}`, `SELECT * FROM ${kind}_assets WHERE deleted_at IS NULL AND ${kind}_id IN (SELECT id ${entities})`]
  }),
  `SELECT * FROM world_shared_assets WHERE deleted_at IS NULL AND world_id IN (${LIVE_WORLDS})`,
  `SELECT * FROM world_asset_image_versions WHERE world_id IN (${LIVE_WORLDS})`,
  // A deleted asset that comes back gets its revisions back.
  'SELECT * FROM world_asset_revision_snapshots',
  `SELECT * FROM world_draft_assets WHERE status = 'draft' AND (world_id IN (${LIVE_WORLDS}) OR project_id IN (${LIVE_PROJECTS}))`,
  `SELECT * FROM local_assistant_inputs WHERE project_id IN (${LIVE_PROJECTS})`,
  `SELECT * FROM shots WHERE deleted_at IS NULL
    AND episode_id IN (SELECT id FROM episodes WHERE deleted_at IS NULL AND project_id IN (${LIVE_PROJECTS}))`,
  `SELECT * FROM local_generation_tasks WHERE status IN ('queued', 'running')`,
]

/** Tells which blobs are still wanted, and deletes those that nothing refers to. */
export class BlobReclamation {
  readonly #core: StoreCore

  constructor(core: StoreCore) {
    this.#core = core
  }

  /**
   * Every blob that live content of any account names. Reads all of it, so it is for the rare moment before files are
   * destroyed; content that can't be read makes it fail, since its blobs would count as unwanted.
   */
  listActiveMediaBlobHashes(): string[] {
    const { db } = this.#core
    const found = new Set<string>()
    for (const projectId of db.prepare<[], string>(LIVE_PROJECTS).pluck().all()) this.#collectCanvas(projectId, found)
    for (const sql of LIVE_ROWS) collectFromRows(db.prepare<[], Row>(sql).iterate(), found)
    // What other accounts keep can't be judged from here.
    const foreign = db
      .prepare<[string], string>(
        'SELECT DISTINCT blob_hash FROM blob_workspace_refs WHERE workspace_id NOT IN (SELECT value FROM json_each(?))',
      )
      .pluck()
      .all(JSON.stringify(this.#core.accessibleWorkspaceIds()))
    return [...found, ...foreign.filter((blobHash) => !found.has(blobHash))]
  }

  /**
   * Deletes a blob with all its files, provided that no content refers to it and that it has no other copies than the given
   * ones. Answers whether it did.
   */
  deleteUnreferencedCasBlob(blobHash: string, casFilePaths: readonly string[]): boolean {
    const offered = new Set(casFilePaths.map((path) => resolve(path)))
    const { db } = this.#core
    const deleted = this.#core.write(() => {
      const paths = db.prepare<[string], string>('SELECT file_path FROM asset_files WHERE blob_hash = ?').pluck().all(blobHash)
      if (paths.length === 0 || !paths.every((path) => offered.has(resolve(path)))) return []
      return this.#deleteRow(blobHash) ? paths : []
    }, 'none')
    // Nothing runs between the commit and this, so no new reference can need the files.
    for (const path of deleted) removeFile(path)
    return deleted.length > 0
  }

  #collectCanvas(projectId: string, found: Set<string>): void {
    const document = this.#core.repositories.canvasDocuments.get(projectId)
    if (!document) return
    collectSyncBlobHashes(document, found)
    const windowIds = toList(document.windows).flatMap((node) => (isRecord(node) ? [node.id] : []))
    const versions = this.#core.db.prepare<[string, string], Row>(
      `SELECT blob_hash, generation_snapshot_json FROM canvas_media_versions
      WHERE project_id = ? AND window_id IN (SELECT value FROM json_each(?))`,
    )
    collectFromRows(versions.iterate(projectId, JSON.stringify(windowIds)), found)
  }

  #deleteRow(blobHash: string): boolean {
    try {
      const { changes } = this.#core.db
        .prepare(
          'DELETE FROM asset_blobs WHERE hash = @blobHash AND NOT EXISTS (SELECT 1 FROM blob_workspace_refs WHERE blob_hash = @blobHash)',
        )
        .run({ blobHash })
      return changes > 0
    } catch (error) {
      // Stored content names the blob without a recorded reference.
      if (isRecord(error) && error.code === 'SQLITE_CONSTRAINT_FOREIGNKEY') return false
      throw error
    }
  }
}

type Row = Record<string, unknown>

function collectFromRows(rows: Iterable<Row>, found: Set<string>): void {
  for (const row of rows) {
    for (const [column, value] of Object.entries(row)) {
      collectSyncBlobHashes(column.endsWith('_json') && typeof value === 'string' ? JSON.parse(value) : value, found)
    }
  }
}

function removeFile(path: string): void {
  try {
    rmSync(path, { force: true })
  } catch {
    // A file that stays has no row any more, so nothing serves it.
  }
}
