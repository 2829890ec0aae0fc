/*
 * Finds the rows through which blobs are still in use. A fixed list of SELECTs covers all accounts
 * and is read as one lazy stream, while canvas media versions have a query of their own that the
 * caller narrows to one project and a set of windows. Both hand out rows from an open cursor, and
 * better-sqlite3 refuses writes on that connection until the loop over them has ended.
 */
import type { Database } from 'better-sqlite3'

type Row = Record<string, unknown>

const LIVE_WORLDS = 'SELECT id FROM worlds WHERE deleted_at IS NULL'
const LIVE_PROJECTS = 'SELECT id FROM projects WHERE deleted_at IS NULL'

/** The rows, of all accounts, whose blobs live content shows or may show again. */
const LIVE_ROWS = [
  'SELECT * FROM worlds WHERE deleted_at IS NULL',
  ...['character', 'scene', 'prop'].flatMap((kind) => {
    const entities = `FROM ${kind}s WHERE deleted_at IS NULL AND world_id IN (${LIVE_WORLDS})`
    // An asset needs a live parent too: once a character or its world is deleted, the rows in
    // character_assets drop out even where their own deleted_at is still null.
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

export function* iterateLiveRows(db: Database): Generator<Row> {
  // The next statement is prepared only when the one before it has run out.
  for (const sql of LIVE_ROWS) yield* db.prepare<[], Row>(sql).iterate()
}

/** Of all accounts. */
export function listLiveProjectIds(db: Database): string[] {
  return db.prepare<[], string>(LIVE_PROJECTS).pluck().all()
}

/** The columns in which the versions of these nodes name blobs. */
export function iterateMediaVersionRows(db: Database, projectId: string, windowIds: readonly unknown[]): Iterable<Row> {
  // The ids travel as one JSON array, so their number never meets SQLite's limit on bound
  // parameters; an empty list becomes '[]' and gives no rows.
  return db
    .prepare<[string, string], Row>(
      `SELECT blob_hash, generation_snapshot_json FROM canvas_media_versions
      WHERE project_id = ? AND window_id IN (SELECT value FROM json_each(?))`,
    )
    .iterate(projectId, JSON.stringify(windowIds))
}
