-- Null where no description is on record, as for every version that was replaced before now.
ALTER TABLE world_asset_image_versions ADD COLUMN description TEXT;

UPDATE world_asset_image_versions
SET description = coalesce(
  CASE entity_kind
    WHEN 'character' THEN (
      SELECT coalesce(dna ->> '$.profile', dna ->> '$.visualDescription')
      FROM (SELECT CASE WHEN json_valid(dna_json) THEN dna_json END AS dna FROM characters WHERE id = entity_id)
    )
    WHEN 'scene' THEN (SELECT description FROM scenes WHERE id = entity_id)
    WHEN 'prop' THEN (SELECT description FROM props WHERE id = entity_id)
  END,
  ''
)
WHERE is_current = 1;

UPDATE world_asset_image_versions SET description = '' WHERE source = 'uploaded';
