import type { Database } from 'better-sqlite3'
import { PROJECT_DOCUMENT_STORAGE_PREFIX } from '#schema/records/project'
import type { WorldBundle } from '#schema/records/world'
import { type IdMap, rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import { collectBundleBlobHashes } from '#schema/worlds/world-bundle-contents'
import type { BlobReferenceType } from '../blobs/blob-references'
import type { StoreCore } from '../store-core'
import { workspaceFailure } from './workspace-failure'

export type Row = Record<string, unknown>

/** Tables of a project, each after those that it refers to, with what selects their rows of the projects in `owned`. */
const TABLES = {
  projects: 'id IN owned',
  shows: 'project_id IN owned',
  episodes: 'project_id IN owned',
  shots: 'episode_id IN (SELECT id FROM episodes WHERE project_id IN owned)',
  script_shot_links: 'episode_id IN (SELECT id FROM episodes WHERE project_id IN owned)',
  world_draft_assets: 'project_id IN owned',
  canvas_media_versions: 'project_id IN owned',
}

/** The stored rows of projects on their way from one local shared workspace to another. Canvas documents travel as files. */
export type WorkspaceScopeCache = Record<keyof typeof TABLES, Row[]>

/** What refers to worlds and their scenes. */
const WORLD_COLUMNS = new Set(['active_world_id', 'world_id', 'scene_id', 'promoted_world_id'])

const TABLE_NAMES = Object.keys(TABLES) as (keyof typeof TABLES)[]

/** A cache of these tables alone. */
export function createWorkspaceScopeCache(tables: Partial<WorkspaceScopeCache>): WorkspaceScopeCache {
  return Object.fromEntries(TABLE_NAMES.map((table) => [table, tables[table] ?? []])) as WorkspaceScopeCache
}

export function mapWorkspaceScopeCache(cache: WorkspaceScopeCache, change: (rows: Row[], table: string) => Row[]): WorkspaceScopeCache {
  return Object.fromEntries(TABLE_NAMES.map((table) => [table, change(cache[table], table)])) as WorkspaceScopeCache
}

/** Also reads copies of the database. Projects of other workspaces are left out. */
export function captureWorkspaceScopeCache(db: Database, workspaceId: string, projectIds: readonly string[]): WorkspaceScopeCache {
  const parameters = { workspaceId, projectIds: JSON.stringify(projectIds) }
  const rows = TABLE_NAMES.map((table) => {
    const statement = db.prepare<[object], Row>(
      `WITH owned AS (
        SELECT id FROM projects WHERE workspace_id = @workspaceId AND id IN (SELECT value FROM json_each(@projectIds))
      )
      SELECT * FROM ${table} WHERE ${TABLES[table]}`,
    )
    return [table, statement.all(parameters)]
  })
  return Object.fromEntries(rows)
}

/** Gives the rows the new ids. What points out of the map, to a world that doesn't come along, points to nothing afterwards. */
export function rewriteWorkspaceScopeCache(cache: WorkspaceScopeCache, ids: IdMap): WorkspaceScopeCache {
  return mapWorkspaceScopeCache(cache, (rows) => rows.map((row) => rewriteRow(row, ids)))
}

function rewriteRow(row: Row, ids: IdMap): Row {
  const columns = Object.entries(row).map(([column, value]) => {
    if (column === 'document_storage_key') return [column, PROJECT_DOCUMENT_STORAGE_PREFIX + rewriteJsonValue(String(row.id), ids)]
    if (typeof value !== 'string') return [column, value]
    if (column.endsWith('_json')) return [column, JSON.stringify(rewriteJsonValue(JSON.parse(value), ids))]
    if (WORLD_COLUMNS.has(column)) return [column, ids.get(value) ?? null]
    return [column, rewriteJsonValue(value, ids)]
  })
  return Object.fromEntries(columns)
}

/** What refers to a world or a scene that is gone refers to nothing afterwards. */
export function clearWorldReferences(rows: readonly Row[], isGone: (id: unknown) => boolean): Row[] {
  const clear = ([column, value]: [string, unknown]) => [column, WORLD_COLUMNS.has(column) && isGone(value) ? null : value]
  return rows.map((row) => Object.fromEntries(Object.entries(row).map(clear)))
}

/** Productions keep pointing to a world that lies in the recycle bin, but their copies can't. */
export function withoutMissingWorlds(db: Database, cache: WorkspaceScopeCache): WorkspaceScopeCache {
  const living = db.prepare(
    `SELECT id FROM worlds WHERE deleted_at IS NULL
     UNION ALL SELECT scenes.id FROM scenes JOIN worlds ON worlds.id = world_id WHERE worlds.deleted_at IS NULL`,
  )
  const ids = new Set(living.pluck().all())
  return mapWorkspaceScopeCache(cache, (rows) => clearWorldReferences(rows, (id) => !ids.has(id)))
}

/** Fails, for the surrounding transaction to undo, on anything that the rows can't be: they may come from a file. */
export function insertWorkspaceScopeCache(db: Database, cache: WorkspaceScopeCache, workspaceId: string): void {
  if (cache.projects.some((project) => project.workspace_id !== workspaceId)) throw new Error('Invalid isolated project owner.')
  for (const table of TABLE_NAMES) {
    const known = new Set(db.prepare('SELECT name FROM pragma_table_info(?)').pluck().all(table))
    for (const row of cache[table]) {
      const columns = Object.keys(row)
      if (!columns.every((column) => known.has(column))) throw new Error('Invalid isolated cache column.')
      db.prepare(`INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`).run(Object.values(row))
    }
  }
}

/** Fills the new local shared workspace of a folder with copies, once. */
export function restoreIsolatedWorkspaceCache(
  core: StoreCore,
  workspaceId: string,
  bundles: readonly WorldBundle[],
  cache: WorkspaceScopeCache,
  canvasBlobHashes: readonly string[] = [],
): void {
  if (core.getActiveLocalWorkspaceId() !== workspaceId)
    throw workspaceFailure('WORKSPACE_CONTENT_CHANGED', 'Workspace changed during scope isolation.')
  const { settings, worlds } = core.repositories
  const doneKey = `local_workspace.isolated_cache.v1:${workspaceId}`
  if (settings.getBoolean(doneKey)) return
  core.write(() => {
    if (bundles.some(({ world }) => world.workspaceId !== workspaceId)) throw new Error('Invalid isolated World owner.')
    for (const bundle of bundles) worlds.replaceWorldBundle(bundle, workspaceId)
    for (const draft of cache.world_draft_assets) worlds.ensureAssetBlob({ blobHash: String(draft.blob_hash) })
    insertWorkspaceScopeCache(core.db, withoutMissingWorlds(core.db, cache), workspaceId)
    bindIsolatedBlobs(core, workspaceId, bundles, cache, canvasBlobHashes)
    settings.setJson(doneKey, true)
  }, 'none')
}

/** The copies go on showing the media of the local shared workspace that they come from. Any other hash opens nothing. */
function bindIsolatedBlobs(
  core: StoreCore,
  workspaceId: string,
  bundles: readonly WorldBundle[],
  cache: WorkspaceScopeCache,
  canvasBlobHashes: readonly string[],
): void {
  const isShared = core.db.prepare(
    `SELECT 1 FROM blob_workspace_refs JOIN workspaces ON workspaces.id = workspace_id WHERE blob_hash = ? AND kind = 'local_shared'`,
  )
  const bind = (blobHash: string, type: BlobReferenceType, referenceId: string) => {
    if (isShared.get(blobHash)) core.blobReferences.bindBlobToWorkspace(blobHash, workspaceId, type, referenceId)
  }
  for (const bundle of bundles) {
    for (const blobHash of collectBundleBlobHashes(bundle)) bind(blobHash, 'silent_repair_world', bundle.world.id)
  }
  for (const blobHash of canvasBlobHashes) bind(blobHash, 'stored_asset', blobHash)
  for (const draft of cache.world_draft_assets) bind(String(draft.blob_hash), 'draft_asset', String(draft.id))
  for (const version of cache.canvas_media_versions) {
    bind(String(version.blob_hash), 'canvas_media_history', `${String(version.project_id)}:${String(version.id)}`)
  }
}
