CREATE TABLE provider_character_bindings (
  id TEXT PRIMARY KEY,
  provider TEXT NOT NULL,
  provider_profile_id TEXT NOT NULL,
  world_id TEXT NOT NULL REFERENCES worlds (id) ON DELETE CASCADE,
  character_id TEXT NOT NULL REFERENCES characters (id) ON DELETE CASCADE,
  binding_mode TEXT NOT NULL,
  character_type TEXT NOT NULL,
  external_group_id TEXT,
  status TEXT NOT NULL,
  last_verified_at TEXT,
  error_message TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  UNIQUE (provider, provider_profile_id, character_id)
);

CREATE INDEX idx_provider_character_bindings_world ON provider_character_bindings (world_id, character_id);

CREATE TABLE provider_asset_bindings (
  id TEXT PRIMARY KEY,
  character_binding_id TEXT NOT NULL REFERENCES provider_character_bindings (id) ON DELETE CASCADE,
  attachment_id TEXT NOT NULL,
  attachment_revision INTEGER NOT NULL,
  entity_revision INTEGER NOT NULL,
  blob_hash TEXT NOT NULL REFERENCES asset_blobs (hash) ON DELETE CASCADE,
  external_asset_id TEXT,
  status TEXT NOT NULL,
  last_verified_at TEXT,
  error_message TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  UNIQUE (character_binding_id, attachment_id, blob_hash)
);

CREATE INDEX idx_provider_asset_bindings_lookup ON provider_asset_bindings (character_binding_id, blob_hash, status);
CREATE INDEX idx_provider_asset_bindings_external
ON provider_asset_bindings (character_binding_id, external_asset_id)
WHERE external_asset_id IS NOT NULL;
