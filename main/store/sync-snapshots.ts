/*
 * Gathers what is sent to the cloud for one project or one world, straight from the local tables
 * and repositories. Both readers work in the same order: load the content, collect the blob hashes
 * it mentions, then add the rows of those blobs, limited to the entity's own workspace.
 */
import type { JsonRecord } from '#schema/record-reading'
import { collectSyncBlobHashes } from './collect-blob-hashes'
import type { StoreCore } from './store-core'

type Row = Record<string, unknown>

/** The whole project as the cloud keeps it. Production rows go as they are stored, deleted ones included. */
export function readProjectSyncPayload(core: StoreCore, projectId: string): JsonRecord {
  // A table name can't be a bound parameter, so it is put into the SQL text. Pass only literals
  // here, as below; the id stays bound.
  const ofProject = (table: string) => core.db.prepare<[string], Row>(`SELECT * FROM ${table} WHERE project_id = ?`).all(projectId)
  // For tables reached through their episode instead of a project column.
  const ofEpisodes = (table: string) =>
    core.db
      .prepare<[string], Row>(`SELECT * FROM ${table} WHERE episode_id IN (SELECT id FROM episodes WHERE project_id = ?)`)
      .all(projectId)
  const project = core.requireProject(projectId)
  const canvas = core.repositories.canvasDocuments.get(projectId)
  const production = {
    shows: ofProject('shows'),
    episodes: ofProject('episodes'),
    shots: ofEpisodes('shots'),
    scriptShotLinks: ofEpisodes('script_shot_links'),
    draftAssets: ofProject('world_draft_assets'),
  }
  // Has to follow the reads above: a row missing from this argument would travel without its
  // blobs.
  const blobHashes = collectSyncBlobHashes({ project, canvas, production })
  return {
    schemaVersion: 1,
    project,
    canvas,
    production: { ...production, assetBlobs: readSyncAssetBlobRows(core, project.workspaceId, blobHashes) },
  }
}

/** The whole world as the cloud keeps it, with the drafts that belong to no project. */
export function readWorldSyncSnapshot(core: StoreCore, worldId: string): JsonRecord {
  const bundle = core.repositories.worlds.getWorld(worldId)
  if (!bundle) throw new Error(`World ${worldId} was not found.`)
  const generationStates = core.repositories.worldAssetGenerationStates.list(worldId)
  // Drafts with a project go in that project's payload, so a draft is in one of the two and not in
  // both.
  const draftAssets = core.db
    .prepare<[string], Row>('SELECT * FROM world_draft_assets WHERE world_id = ? AND project_id IS NULL')
    .all(worldId)
  const blobHashes = collectSyncBlobHashes({ bundle, generationStates, draftAssets })
  return { bundle, generationStates, draftAssets, assetBlobs: readSyncAssetBlobRows(core, bundle.world.workspaceId, blobHashes) }
}

/** The rows of those blobs that the workspace's own content refers to. */
export function readSyncAssetBlobRows(core: StoreCore, workspaceId: string, blobHashes: Iterable<string>): Row[] {
  // The hashes are bound as one JSON text, so their number doesn't change the statement, and an
  // empty set gives `[]` and no rows. The spread is needed because a Set itself would be
  // stringified as `{}`.
  return core.db
    .prepare<[object], Row>(
      `SELECT * FROM asset_blobs WHERE hash IN (SELECT value FROM json_each(@blobHashes))
        AND EXISTS (SELECT 1 FROM blob_workspace_refs WHERE blob_hash = hash AND workspace_id = @workspaceId)`,
    )
    .all({ workspaceId, blobHashes: JSON.stringify([...blobHashes]) })
}
