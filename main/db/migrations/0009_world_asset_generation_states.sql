CREATE TABLE world_asset_generation_states (
  world_id TEXT NOT NULL,
  entity_type TEXT NOT NULL CHECK (entity_type IN ('character', 'scene', 'prop')),
  entity_id TEXT NOT NULL,
  source_project_id TEXT,
  source_window_id TEXT,
  state_json TEXT NOT NULL DEFAULT '{}',
  updated_at TEXT NOT NULL,
  PRIMARY KEY (world_id, entity_type, entity_id)
);

CREATE INDEX idx_world_asset_generation_states_world ON world_asset_generation_states (world_id, updated_at DESC);

-- The newest generation state that a canvas node shows for an asset becomes the asset's own.
-- Unreadable documents and entries that aren't objects hold no nodes.
INSERT OR IGNORE INTO world_asset_generation_states
  (world_id, entity_type, entity_id, source_project_id, source_window_id, state_json, updated_at)
SELECT world_id, entity_type, entity_id, project_id, window_id, state_json, updated_at
FROM (
  SELECT
    *,
    row_number() OVER (PARTITION BY world_id, entity_type, entity_id ORDER BY recency DESC) AS position
  FROM (
    SELECT
      node ->> '$.data.worldId' AS world_id,
      node ->> '$.data.entityType' AS entity_type,
      node ->> '$.data.entityId' AS entity_id,
      project_id,
      node ->> '$.id' AS window_id,
      node -> '$.data.imageGeneration' AS state_json,
      updated_at,
      coalesce(
        node ->> '$.data.imageGeneration.queuedAt',
        node ->> '$.data.imageGeneration.startedAt',
        updated_at
      ) AS recency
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
    WHERE node ->> '$.type' = 'world-asset' AND json_type(node, '$.data.imageGeneration') = 'object'
  )
  WHERE world_id IS NOT NULL AND entity_id IS NOT NULL AND entity_type IN ('character', 'scene', 'prop')
)
WHERE position = 1;
