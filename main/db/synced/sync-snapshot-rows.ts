/*
 * Reads raw rows of the synced tables through a database that the caller passes in; nothing here
 * writes. The three readers with `SELECT *` hand rows on under their column names and don't filter
 * on `deleted_at`, while the policy search skips shots and projects marked as deleted.
 */
import type { Database } from 'better-sqlite3'

type Row = Record<string, unknown>

/** As they are stored, deleted ones included. */
export function readProjectProductionRows(db: Database, projectId: string) {
  // Both arguments become SQL text, so they must stay fixed strings of this function; the project
  // id alone is bound, to the one `?` in each condition.
  const select = (table: string, condition: string) => db.prepare<[string], Row>(`SELECT * FROM ${table} WHERE ${condition}`).all(projectId)
  const ofEpisodes = 'episode_id IN (SELECT id FROM episodes WHERE project_id = ?)'
  return {
    shows: select('shows', 'project_id = ?'),
    episodes: select('episodes', 'project_id = ?'),
    shots: select('shots', ofEpisodes),
    scriptShotLinks: select('script_shot_links', ofEpisodes),
    draftAssets: select('world_draft_assets', 'project_id = ?'),
  }
}

/** The world's drafts that belong to no project. */
export function readWorldDraftRows(db: Database, worldId: string): Row[] {
  return db.prepare<[string], Row>('SELECT * FROM world_draft_assets WHERE world_id = ? AND project_id IS NULL').all(worldId)
}

/** The rows of those blobs that the workspace's own content refers to. */
export function readSyncAssetBlobRows(db: Database, workspaceId: string, blobHashes: Iterable<string>): Row[] {
  // As one JSON array the hashes need a single parameter however many there are; none give no
  // rows, and a repeated one gives its row once.
  return db
    .prepare<[object], Row>(
      `SELECT * FROM asset_blobs WHERE hash IN (SELECT value FROM json_each(@blobHashes))
        AND EXISTS (SELECT 1 FROM blob_workspace_refs WHERE blob_hash = hash AND workspace_id = @workspaceId)`,
    )
    .all({ workspaceId, blobHashes: JSON.stringify([...blobHashes]) })
}

/** The reference policies of the shots that name an asset. */
export function listReferencePoliciesNaming(db: Database, entityId: string) {
  // `instr` searches plain text, so 'prop_1' also finds a policy that holds 'prop_12': the caller
  // still has to read the policy.
  return db
    .prepare<[string], { shotId: string; projectId: string; policy: string }>(
      `SELECT shots.id AS shotId, project_id AS projectId, reference_policy_json AS policy
      FROM shots JOIN episodes ON episodes.id = episode_id JOIN projects ON projects.id = project_id
      WHERE shots.deleted_at IS NULL AND projects.deleted_at IS NULL AND instr(reference_policy_json, ?) > 0
        AND json_valid(reference_policy_json)`,
    )
    .all(entityId)
}
