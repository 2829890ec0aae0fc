CREATE TABLE world_asset_image_versions (
  id TEXT PRIMARY KEY,
  world_id TEXT NOT NULL REFERENCES worlds (id) ON DELETE CASCADE,
  entity_kind TEXT NOT NULL CHECK (entity_kind IN ('character', 'scene', 'prop')),
  entity_id TEXT NOT NULL,
  blob_hash TEXT NOT NULL REFERENCES asset_blobs (hash),
  source TEXT NOT NULL CHECK (source IN ('generated', 'uploaded')),
  base_prompt TEXT,
  generation_prompt TEXT,
  generation_source_json TEXT NOT NULL DEFAULT '{}',
  is_current INTEGER NOT NULL DEFAULT 0 CHECK (is_current IN (0, 1)),
  created_at TEXT NOT NULL
);

CREATE INDEX idx_world_asset_image_versions_entity
ON world_asset_image_versions (world_id, entity_kind, entity_id, created_at DESC);

CREATE UNIQUE INDEX idx_world_asset_image_versions_current
ON world_asset_image_versions (world_id, entity_kind, entity_id)
WHERE is_current = 1;

-- What each asset shows now.
CREATE TEMP TABLE shown_images AS
SELECT
  world_id, 'character' AS entity_kind, id AS entity_id, primary_sheet_blob_hash AS blob_hash, updated_at AS created_at, deleted_at
FROM characters
WHERE primary_sheet_blob_hash IS NOT NULL
UNION ALL
SELECT scenes.world_id, 'scene', scenes.id, assets.blob_hash, assets.created_at, scenes.deleted_at
FROM scene_assets AS assets
JOIN scenes ON scenes.id = assets.scene_id
WHERE assets.deleted_at IS NULL AND coalesce(assets.role, 'reference') IN ('reference', 'scene_ref', 'scene_reference')
UNION ALL
SELECT props.world_id, 'prop', props.id, assets.blob_hash, assets.created_at, props.deleted_at
FROM prop_assets AS assets
JOIN props ON props.id = assets.prop_id
WHERE assets.deleted_at IS NULL AND coalesce(assets.role, 'reference') IN ('reference', 'prop_ref', 'prop_reference');

-- The history begins with every image that a revision recorded, and what is shown without being recorded.
CREATE TEMP TABLE known_images AS
SELECT entities.world_id, snapshots.entity_kind, snapshots.entity_id, snapshots.blob_hash, snapshots.created_at
FROM world_asset_revision_snapshots AS snapshots
JOIN (
  SELECT 'character' AS kind, id, world_id FROM characters
  UNION ALL
  SELECT 'scene', id, world_id FROM scenes
  UNION ALL
  SELECT 'prop', id, world_id FROM props
) AS entities ON entities.kind = snapshots.entity_kind AND entities.id = snapshots.entity_id
WHERE (snapshots.entity_kind = 'character' AND snapshots.asset_role = 'character_sheet')
  OR (snapshots.entity_kind = 'scene' AND snapshots.asset_role IN ('reference', 'scene_ref', 'scene_reference'))
  OR (snapshots.entity_kind = 'prop' AND snapshots.asset_role IN ('reference', 'prop_ref', 'prop_reference'));

INSERT INTO known_images
SELECT world_id, entity_kind, entity_id, blob_hash, min(created_at)
FROM shown_images
WHERE deleted_at IS NULL
  AND (world_id, entity_kind, entity_id, blob_hash) NOT IN (SELECT world_id, entity_kind, entity_id, blob_hash FROM known_images)
GROUP BY world_id, entity_kind, entity_id, blob_hash;

INSERT INTO world_asset_image_versions
  (id, world_id, entity_kind, entity_id, blob_hash, source, base_prompt, generation_prompt, generation_source_json, created_at)
SELECT
  'asset_version_' || lower(hex(randomblob(16))),
  images.world_id,
  images.entity_kind,
  images.entity_id,
  images.blob_hash,
  CASE WHEN blobs.uploaded THEN 'uploaded' ELSE 'generated' END,
  -- Which base prompt led to a generated image isn't known.
  CASE WHEN blobs.uploaded THEN '' END,
  CASE
    WHEN blobs.uploaded THEN NULL
    ELSE coalesce(origin ->> '$.prompt', origin ->> '$.providerPrompt', origin ->> '$.originalPrompt')
  END,
  blobs.generation_source_json,
  images.created_at
FROM known_images AS images
JOIN (
  SELECT hash, generation_source_json, origin, origin ->> '$.source' IS 'local_import' AS uploaded
  FROM (
    SELECT
      hash,
      generation_source_json,
      CASE WHEN json_valid(generation_source_json) THEN generation_source_json END AS origin
    FROM asset_blobs
  )
) AS blobs ON blobs.hash = images.blob_hash;

UPDATE world_asset_image_versions
SET is_current = 1
WHERE id IN (
  SELECT id
  FROM (
    SELECT
      versions.id,
      row_number() OVER (
        PARTITION BY versions.world_id, versions.entity_kind, versions.entity_id
        ORDER BY shown.created_at DESC, versions.created_at DESC, versions.id DESC
      ) AS position
    FROM shown_images AS shown
    JOIN world_asset_image_versions AS versions
      ON versions.world_id = shown.world_id
      AND versions.entity_kind = shown.entity_kind
      AND versions.entity_id = shown.entity_id
      AND versions.blob_hash = shown.blob_hash
  )
  WHERE position = 1
);

DROP TABLE known_images;
DROP TABLE shown_images;
