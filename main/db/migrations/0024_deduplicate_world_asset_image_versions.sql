-- Versions of the same image with the same origin are one. The current one is kept, else the oldest.
CREATE TEMP TABLE image_version_groups AS
SELECT
  id,
  first_value(id) OVER identity AS keeper_id,
  row_number() OVER identity AS position,
  description,
  base_prompt,
  created_at
FROM world_asset_image_versions
WINDOW identity AS (
  PARTITION BY world_id, entity_kind, entity_id, blob_hash, source, generation_prompt, generation_source_json
  ORDER BY is_current DESC, created_at, id
);

CREATE INDEX temp.image_version_group_members ON image_version_groups (keeper_id, position);

UPDATE world_asset_image_versions AS keeper
SET
  description = (
    SELECT description FROM image_version_groups WHERE keeper_id = keeper.id AND description IS NOT NULL ORDER BY position LIMIT 1
  ),
  base_prompt = (
    SELECT base_prompt FROM image_version_groups WHERE keeper_id = keeper.id AND base_prompt IS NOT NULL ORDER BY position LIMIT 1
  ),
  created_at = (SELECT min(created_at) FROM image_version_groups WHERE keeper_id = keeper.id)
WHERE id IN (SELECT keeper_id FROM image_version_groups WHERE position > 1);

DELETE FROM world_asset_image_versions WHERE id IN (SELECT id FROM image_version_groups WHERE position > 1);

DROP TABLE image_version_groups;

-- Nulls never collide in a unique index, so a missing prompt stands in it as a text that no prompt can be.
CREATE UNIQUE INDEX idx_world_asset_image_versions_semantics
ON world_asset_image_versions (
  world_id, entity_kind, entity_id, blob_hash, source, coalesce(generation_prompt, char(0)), generation_source_json
);
