ALTER TABLE world_shared_assets ADD COLUMN style_profile_id TEXT;

CREATE INDEX idx_world_shared_assets_style_profile ON world_shared_assets (world_id, style_profile_id);
