-- A canvas node keeps only its newest active draft in each project and world.
UPDATE world_draft_assets
SET status = 'dismissed'
WHERE id IN (
  SELECT id
  FROM (
    SELECT
      id,
      row_number() OVER (
        PARTITION BY source_node_id, project_id, world_id
        ORDER BY updated_at DESC, created_at DESC, id DESC
      ) AS position
    FROM world_draft_assets
    WHERE deleted_at IS NULL AND status = 'draft' AND source_node_id IS NOT NULL
  )
  WHERE position > 1
);

CREATE UNIQUE INDEX idx_world_draft_assets_active_source
ON world_draft_assets (coalesce(project_id, ''), coalesce(world_id, ''), source_node_id)
WHERE deleted_at IS NULL AND status = 'draft' AND source_node_id IS NOT NULL;
