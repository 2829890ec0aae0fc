import type { StoreCore } from '../store-core'

export type BlobReferenceType =
  | 'stored_asset'
  | 'canvas_node'
  | 'canvas_media_history'
  | 'world_asset'
  | 'world_asset_history'
  | 'character_voice'
  | 'character_asset'
  | 'scene_asset'
  | 'prop_asset'
  | 'world_shared_asset'
  | 'world_asset_restore'
  | 'draft_asset'
  | 'assistant_input'
  | 'package_asset'
  | 'personal_sync'
  | 'sync_entity'
  | 'silent_repair_world'
  | 'silent_repair_project'
  | 'silent_repair_production'
  | 'generated_asset'

interface BlobReference {
  blobHash: string
  referenceId: string
  createdAt?: string | undefined
}

/**
 * Which stored content refers to which blob. The references decide who may read a blob and whether it may be deleted, so
 * everything that stores a blob's hash records one, in the workspace that the content belongs to.
 */
export class BlobReferences {
  readonly #core: StoreCore

  constructor(core: StoreCore) {
    this.#core = core
  }

  canAccessBlob(blobHash: string): boolean {
    const reference = this.#core.db
      .prepare(
        `SELECT 1 FROM blob_workspace_refs
        WHERE blob_hash = @blobHash AND workspace_id IN (SELECT value FROM json_each(@workspaceIds))`,
      )
      .get({ blobHash, workspaceIds: JSON.stringify(this.#core.accessibleWorkspaceIds()) })
    return reference !== undefined
  }

  /** Those of the blobs that the account may read. */
  findAccessibleBlobs(blobHashes: readonly string[]): Set<string> {
    const accessible = this.#core.db
      .prepare<[object], string>(
        `SELECT DISTINCT blob_hash FROM blob_workspace_refs WHERE blob_hash IN (SELECT value FROM json_each(@blobHashes))
          AND workspace_id IN (SELECT value FROM json_each(@workspaceIds))`,
      )
      .pluck()
      .all({ blobHashes: JSON.stringify(blobHashes), workspaceIds: JSON.stringify(this.#core.accessibleWorkspaceIds()) })
    return new Set(accessible)
  }

  requireAccessibleBlob(blobHash: string): void {
    if (!this.canAccessBlob(blobHash)) throw new Error(`Asset ${blobHash} was not found.`)
  }

  /** Recording a reference again changes nothing. */
  bindBlobToWorkspace(blobHash: string, workspaceId: string, type: BlobReferenceType, referenceId: string, createdAt?: string): void {
    this.bindBlobsToWorkspace(workspaceId, type, [{ blobHash, referenceId, createdAt }])
  }

  bindBlobsToWorkspace(workspaceId: string, type: BlobReferenceType, references: readonly BlobReference[]): void {
    this.#core.requireExecutionWorkspace(workspaceId)
    const insert = this.#core.db.prepare(
      `INSERT INTO blob_workspace_refs (blob_hash, workspace_id, reference_type, reference_id, created_at)
      VALUES (?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
    )
    for (const { blobHash, referenceId, createdAt = new Date().toISOString() } of references)
      insert.run(blobHash, workspaceId, type, referenceId, createdAt)
  }

  bindWorldBlob(worldId: string, blobHash: string, type: BlobReferenceType, referenceId: string, createdAt?: string): void {
    const world = this.#core.repositories.worlds.getWorldRecord(worldId)
    if (!world) throw new Error(`World ${worldId} was not found.`)
    this.bindBlobToWorkspace(blobHash, world.workspaceId, type, referenceId, createdAt)
  }

  /** For a project whose canvas goes or is replaced. */
  removeCanvasReferences(projectId: string, workspaceId: string, types: readonly ('canvas_node' | 'canvas_media_history')[]): void {
    this.#core.db
      .prepare(
        `DELETE FROM blob_workspace_refs
        WHERE workspace_id = @workspaceId AND reference_type IN (SELECT value FROM json_each(@types))
          AND substr(reference_id, 1, length(@owner)) = @owner`,
      )
      .run({ workspaceId, types: JSON.stringify(types), owner: `${projectId}:` })
  }

  removeAssistantInputReferences(projectId: string): void {
    this.#core.db
      .prepare(
        `DELETE FROM blob_workspace_refs
        WHERE reference_type = 'assistant_input' AND reference_id IN (SELECT id FROM local_assistant_inputs WHERE project_id = ?)`,
      )
      .run(projectId)
  }
}
