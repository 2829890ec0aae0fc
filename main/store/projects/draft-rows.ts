import { toRecord } from '#schema/record-reading'
import type { DraftAsset } from '#schema/records/draft-asset'
import type { StoreCore } from '../store-core'

const ACCESSIBLE = 'workspace_id IN (SELECT value FROM json_each(@workspaceIds))'

/** A draft is seen with its project, else with its world, and one that has lost both where its image was referred to. */
const SELECT_VISIBLE = `SELECT id, project_id AS projectId, world_id AS worldId, target_kind AS targetKind, label, prompt,
    blob_hash AS blobHash, mime_type AS mimeType, size_bytes AS sizeBytes, source_node_id AS sourceNodeId,
    iif(json_valid(generation_source_json), generation_source_json, '{}') AS generationSource, status,
    promoted_world_id AS promotedWorldId, promoted_entity_id AS promotedEntityId, promoted_asset_id AS promotedAssetId,
    promoted_at AS promotedAt, created_at AS createdAt, updated_at AS updatedAt
  FROM world_draft_assets AS drafts
  WHERE deleted_at IS NULL AND CASE
    WHEN project_id IS NOT NULL THEN project_id IN (SELECT id FROM projects WHERE deleted_at IS NULL AND ${ACCESSIBLE})
    WHEN world_id IS NOT NULL THEN world_id IN (SELECT id FROM worlds WHERE deleted_at IS NULL AND ${ACCESSIBLE})
    ELSE EXISTS (
      SELECT 1 FROM blob_workspace_refs AS refs
      WHERE refs.blob_hash = drafts.blob_hash AND reference_type = 'draft_asset' AND reference_id = drafts.id AND ${ACCESSIBLE}
    )
  END`

/** The drafts that the active account sees, the last changed first. The condition begins with "AND". */
export function selectVisibleDrafts(core: StoreCore, condition: string, values: object): DraftAsset[] {
  return core.db
    .prepare<[object], Omit<DraftAsset, 'generationSource'> & { generationSource: string }>(
      `${SELECT_VISIBLE} ${condition} ORDER BY updated_at DESC, created_at DESC, id DESC`,
    )
    .all({ ...values, workspaceIds: JSON.stringify(core.accessibleWorkspaceIds()) })
    .map((row) => ({ ...row, generationSource: toRecord(JSON.parse(row.generationSource)) }))
}

/** Writes the whole record. A row of that id keeps its time of creation, and is no longer deleted. */
export function saveDraft(core: StoreCore, draft: DraftAsset): void {
  core.db
    .prepare(
      `INSERT INTO world_draft_assets (id, project_id, world_id, target_kind, label, prompt, blob_hash, mime_type, size_bytes,
        source_node_id, generation_source_json, status, promoted_world_id, promoted_entity_id, promoted_asset_id, promoted_at,
        created_at, updated_at)
      VALUES (@id, @projectId, @worldId, @targetKind, @label, @prompt, @blobHash, @mimeType, @sizeBytes,
        @sourceNodeId, @generationSource, @status, @promotedWorldId, @promotedEntityId, @promotedAssetId, @promotedAt,
        @createdAt, @updatedAt)
      ON CONFLICT (id) DO UPDATE SET project_id = excluded.project_id, world_id = excluded.world_id,
        target_kind = excluded.target_kind, label = excluded.label, prompt = excluded.prompt, blob_hash = excluded.blob_hash,
        mime_type = excluded.mime_type, size_bytes = excluded.size_bytes, source_node_id = excluded.source_node_id,
        generation_source_json = excluded.generation_source_json, status = excluded.status,
        promoted_world_id = excluded.promoted_world_id, promoted_entity_id = excluded.promoted_entity_id,
        promoted_asset_id = excluded.promoted_asset_id, promoted_at = excluded.promoted_at, updated_at = excluded.updated_at,
        deleted_at = NULL`,
    )
    .run({ ...draft, generationSource: JSON.stringify(draft.generationSource) })
}

/**
 * The drafts of a deleted project stay without it, and a node has one open draft at most. Copies of a project share their node
 * ids, so what an earlier one left behind makes room.
 */
export function dismissDraftsInTheWayOf(core: StoreCore, projectId: string): void {
  core.db
    .prepare(
      `UPDATE world_draft_assets AS earlier SET status = 'dismissed', updated_at = @now
      WHERE project_id IS NULL AND status = 'draft' AND deleted_at IS NULL AND EXISTS (
        SELECT 1 FROM world_draft_assets WHERE project_id = @projectId AND status = 'draft' AND deleted_at IS NULL
          AND world_id IS earlier.world_id AND source_node_id = earlier.source_node_id
      )`,
    )
    .run({ projectId, now: new Date().toISOString() })
}
