CREATE TABLE worlds (
  id TEXT PRIMARY KEY,
  owner_id TEXT,
  name TEXT NOT NULL,
  lore_json TEXT NOT NULL DEFAULT '{}',
  style_json TEXT NOT NULL DEFAULT '{}',
  revision INTEGER NOT NULL DEFAULT 1,
  status TEXT NOT NULL DEFAULT 'draft',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE INDEX idx_worlds_owner_updated ON worlds (owner_id, updated_at DESC);

CREATE TABLE characters (
  id TEXT PRIMARY KEY,
  world_id TEXT NOT NULL REFERENCES worlds (id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  dna_json TEXT NOT NULL DEFAULT '{}',
  primary_sheet_blob_hash TEXT REFERENCES asset_blobs (hash),
  voice_profile_json TEXT NOT NULL DEFAULT '{}',
  revision INTEGER NOT NULL DEFAULT 1,
  status TEXT NOT NULL DEFAULT 'draft',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE INDEX idx_characters_world_name ON characters (world_id, name);

CREATE TABLE character_assets (
  id TEXT PRIMARY KEY,
  character_id TEXT NOT NULL REFERENCES characters (id) ON DELETE CASCADE,
  role TEXT NOT NULL,
  label TEXT,
  blob_hash TEXT NOT NULL REFERENCES asset_blobs (hash),
  revision INTEGER NOT NULL DEFAULT 1,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE INDEX idx_character_assets_character_role ON character_assets (character_id, role);

CREATE TABLE scenes (
  id TEXT PRIMARY KEY,
  world_id TEXT NOT NULL REFERENCES worlds (id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  description TEXT,
  metadata_json TEXT NOT NULL DEFAULT '{}',
  revision INTEGER NOT NULL DEFAULT 1,
  status TEXT NOT NULL DEFAULT 'draft',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE INDEX idx_scenes_world_name ON scenes (world_id, name);

CREATE TABLE scene_assets (
  id TEXT PRIMARY KEY,
  scene_id TEXT NOT NULL REFERENCES scenes (id) ON DELETE CASCADE,
  role TEXT,
  label TEXT,
  blob_hash TEXT NOT NULL REFERENCES asset_blobs (hash),
  revision INTEGER NOT NULL DEFAULT 1,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE INDEX idx_scene_assets_scene_role ON scene_assets (scene_id, role);

CREATE TABLE props (
  id TEXT PRIMARY KEY,
  world_id TEXT NOT NULL REFERENCES worlds (id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  description TEXT,
  metadata_json TEXT NOT NULL DEFAULT '{}',
  revision INTEGER NOT NULL DEFAULT 1,
  status TEXT NOT NULL DEFAULT 'draft',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE INDEX idx_props_world_name ON props (world_id, name);

CREATE TABLE prop_assets (
  id TEXT PRIMARY KEY,
  prop_id TEXT NOT NULL REFERENCES props (id) ON DELETE CASCADE,
  role TEXT,
  label TEXT,
  blob_hash TEXT NOT NULL REFERENCES asset_blobs (hash),
  revision INTEGER NOT NULL DEFAULT 1,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE INDEX idx_prop_assets_prop_role ON prop_assets (prop_id, role);

CREATE TABLE world_shared_assets (
  id TEXT PRIMARY KEY,
  world_id TEXT NOT NULL REFERENCES worlds (id) ON DELETE CASCADE,
  kind TEXT NOT NULL,
  label TEXT,
  blob_hash TEXT NOT NULL REFERENCES asset_blobs (hash),
  revision INTEGER NOT NULL DEFAULT 1,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE INDEX idx_world_shared_assets_world_kind ON world_shared_assets (world_id, kind);
