-- An interrupted generation could be recorded twice: as generated, and as recovered from the script. The
-- recovered version gives way to the generated one.
CREATE TEMP TABLE image_version_origins AS
SELECT id, world_id, entity_kind, entity_id, blob_hash, is_current, created_at, origin
FROM (
  SELECT *, CASE WHEN json_valid(generation_source_json) THEN generation_source_json END AS origin
  FROM world_asset_image_versions
)
WHERE origin ->> '$.source' IN ('script_asset_recovery', 'script_asset_generation');

CREATE TEMP TABLE recovered_image_versions AS
SELECT id, is_current, keeper_id
FROM (
  SELECT
    recovered.id,
    recovered.is_current,
    generated.id AS keeper_id,
    row_number() OVER (PARTITION BY recovered.id ORDER BY generated.created_at DESC, generated.id DESC) AS position
  FROM image_version_origins AS recovered
  JOIN image_version_origins AS generated
    ON generated.world_id = recovered.world_id
    AND generated.entity_kind = recovered.entity_kind
    AND generated.entity_id = recovered.entity_id
    AND generated.blob_hash = recovered.blob_hash
  WHERE recovered.origin ->> '$.source' = 'script_asset_recovery'
    AND generated.origin ->> '$.source' = 'script_asset_generation'
    AND generated.origin ->> '$.generationRunId' = recovered.origin ->> '$.recoveredGenerationRunId'
)
WHERE position = 1;

-- Only one version of an asset may be current at any moment.
UPDATE world_asset_image_versions
SET is_current = 0
WHERE id IN (SELECT id FROM recovered_image_versions WHERE is_current = 1);

UPDATE world_asset_image_versions
SET is_current = 1
WHERE id IN (SELECT keeper_id FROM recovered_image_versions WHERE is_current = 1);

DELETE FROM world_asset_image_versions WHERE id IN (SELECT id FROM recovered_image_versions);

DROP TABLE recovered_image_versions;
DROP TABLE image_version_origins;

-- The prompt on record becomes the one that was submitted, unless that would make two versions the same.
UPDATE OR IGNORE world_asset_image_versions
SET generation_prompt = trim(generation_source_json ->> '$.prompt')
WHERE source = 'generated'
  AND CASE
    WHEN NOT json_valid(generation_source_json) THEN 0
    WHEN json_type(generation_source_json, '$.prompt') IS NOT 'text' THEN 0
    ELSE trim(generation_source_json ->> '$.prompt') NOT IN ('', coalesce(generation_prompt, ''))
  END;
