CREATE TABLE canvas_media_versions (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
  window_id TEXT NOT NULL,
  media_kind TEXT NOT NULL CHECK (media_kind IN ('image', 'video')),
  blob_hash TEXT NOT NULL REFERENCES asset_blobs (hash),
  source TEXT NOT NULL CHECK (source IN ('generated', 'uploaded', 'enhanced', 'edited')),
  mime_type TEXT,
  size_bytes INTEGER,
  width INTEGER,
  height INTEGER,
  duration_seconds REAL,
  generation_run_id TEXT,
  generation_task_id TEXT,
  generation_key TEXT NOT NULL,
  generation_snapshot_json TEXT NOT NULL DEFAULT '{}',
  is_current INTEGER NOT NULL DEFAULT 0 CHECK (is_current IN (0, 1)),
  created_at TEXT NOT NULL
);

CREATE INDEX idx_canvas_media_versions_window ON canvas_media_versions (project_id, window_id, created_at DESC);

CREATE UNIQUE INDEX idx_canvas_media_versions_current
ON canvas_media_versions (project_id, window_id)
WHERE is_current = 1;

CREATE UNIQUE INDEX idx_canvas_media_versions_generation
ON canvas_media_versions (project_id, window_id, media_kind, generation_key);

-- The history of a canvas node begins with the media it shows.
-- Unreadable documents and entries that aren't objects hold no nodes.
INSERT OR IGNORE INTO canvas_media_versions (
  id, project_id, window_id, media_kind, blob_hash, source, mime_type, size_bytes, width, height, duration_seconds,
  generation_run_id, generation_task_id, generation_key, generation_snapshot_json, is_current, created_at
)
SELECT
  'canvas_media_version_' || lower(hex(randomblob(16))),
  project_id,
  node ->> '$.id',
  CASE node ->> '$.type' WHEN 'video-generation' THEN 'video' ELSE 'image' END,
  blobs.hash,
  'generated',
  coalesce(data ->> '$.videoMimeType', data ->> '$.imageMimeType'),
  coalesce(data ->> '$.videoSizeBytes', data ->> '$.imageSizeBytes'),
  data ->> '$.imageWidth',
  data ->> '$.imageHeight',
  coalesce(data ->> '$.videoResultDurationSeconds', data ->> '$.generationDurationSeconds', data ->> '$.videoDurationSeconds'),
  data ->> '$.generationRunId',
  data ->> '$.generationTaskId',
  coalesce('run:' || (data ->> '$.generationRunId'), 'legacy:' || blobs.hash),
  json_object(
    'renderedAspectRatioId', data -> '$.renderedAspectRatioId',
    'generatedInputSignature', data -> '$.generatedInputSignature',
    'completedAt', data -> '$.completedAt',
    'generationSource', data -> '$.generationSource'
  ),
  1,
  coalesce(data ->> '$.completedAt', node ->> '$.updatedAt', nodes.updated_at)
FROM (
  SELECT project_id, updated_at, node, node -> '$.data' AS data
  FROM (
    SELECT
      documents.project_id,
      documents.updated_at,
      CASE windows.type WHEN 'object' THEN windows.value END AS node
    FROM canvas_documents AS documents
    JOIN json_each(
      CASE
        WHEN NOT json_valid(documents.document_json) THEN '[]'
        WHEN json_type(documents.document_json, '$.windows') = 'array' THEN documents.document_json -> '$.windows'
        ELSE '[]'
      END
    ) AS windows
  )
) AS nodes
JOIN asset_blobs AS blobs ON blobs.hash = coalesce(data ->> '$.videoBlobHash', data ->> '$.imageBlobHash')
WHERE node ->> '$.type' IN ('image-generation', 'video-generation') AND data ->> '$.canvasRole' IS NOT 'external_reference';

INSERT OR IGNORE INTO blob_workspace_refs
SELECT
  versions.blob_hash,
  projects.workspace_id,
  'canvas_media_history',
  versions.project_id || ':' || versions.id,
  versions.created_at
FROM canvas_media_versions AS versions
JOIN projects ON projects.id = versions.project_id;
