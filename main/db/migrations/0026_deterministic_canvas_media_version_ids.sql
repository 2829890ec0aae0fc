CREATE TEMP TABLE media_version_ids (old_id TEXT PRIMARY KEY, new_id TEXT NOT NULL UNIQUE, project_id TEXT NOT NULL);

INSERT INTO media_version_ids
SELECT id, key_id, project_id
FROM (
  SELECT
    id,
    project_id,
    'canvas_media_version_key_' || lower(
      hex(project_id) || '_' || hex(window_id) || '_' || hex(media_kind) || '_' || hex(generation_key)
    ) AS key_id
  FROM canvas_media_versions
)
WHERE id <> key_id;

-- The new references exist before the old ones go, so that no blob is ever without one.
INSERT OR IGNORE INTO blob_workspace_refs
SELECT refs.blob_hash, refs.workspace_id, refs.reference_type, ids.project_id || ':' || ids.new_id, refs.created_at
FROM blob_workspace_refs AS refs
JOIN media_version_ids AS ids ON refs.reference_id = ids.project_id || ':' || ids.old_id
WHERE refs.reference_type = 'canvas_media_history';

DELETE FROM blob_workspace_refs
WHERE reference_type = 'canvas_media_history' AND reference_id IN (SELECT project_id || ':' || old_id FROM media_version_ids);

UPDATE canvas_media_versions
SET id = (SELECT new_id FROM media_version_ids WHERE old_id = id)
WHERE id IN (SELECT old_id FROM media_version_ids);

DELETE FROM blob_workspace_refs
WHERE reference_type = 'canvas_media_history'
  AND (blob_hash, reference_id) NOT IN (SELECT blob_hash, project_id || ':' || id FROM canvas_media_versions);

DROP TABLE media_version_ids;
