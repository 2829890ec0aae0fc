-- The migration runner creates this table before it runs anything.
CREATE TABLE IF NOT EXISTS schema_migrations (
  version TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  checksum TEXT NOT NULL,
  applied_at TEXT NOT NULL
);

CREATE TABLE workspaces (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  document_storage_key TEXT NOT NULL,
  active_world_id TEXT,
  active_show_id TEXT,
  active_episode_id TEXT,
  settings_json TEXT NOT NULL DEFAULT '{}',
  sync_state_json TEXT NOT NULL DEFAULT '{}',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE INDEX idx_workspaces_updated_at ON workspaces (updated_at DESC);

CREATE TABLE canvas_documents (
  project_id TEXT PRIMARY KEY REFERENCES workspaces (id) ON DELETE CASCADE,
  document_json TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE local_entities (
  id TEXT PRIMARY KEY,
  entity_type TEXT NOT NULL,
  payload_json TEXT NOT NULL,
  server_revision INTEGER,
  local_revision INTEGER NOT NULL,
  dirty_state TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE INDEX idx_local_entities_type_dirty ON local_entities (entity_type, dirty_state, updated_at DESC);

CREATE TABLE local_outbox (
  id TEXT PRIMARY KEY,
  scope_type TEXT NOT NULL,
  scope_id TEXT NOT NULL,
  entity_type TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  operation_type TEXT NOT NULL,
  operation_payload_json TEXT NOT NULL,
  base_server_revision INTEGER,
  status TEXT NOT NULL,
  error_json TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE INDEX idx_local_outbox_scope_status ON local_outbox (scope_type, scope_id, status, created_at);

CREATE TABLE sync_cursors (
  scope_type TEXT NOT NULL,
  scope_id TEXT NOT NULL,
  last_server_revision INTEGER NOT NULL,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (scope_type, scope_id)
);

CREATE TABLE conflict_records (
  id TEXT PRIMARY KEY,
  scope_type TEXT NOT NULL,
  scope_id TEXT NOT NULL,
  entity_type TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  local_payload_json TEXT NOT NULL,
  server_payload_json TEXT NOT NULL,
  base_server_revision INTEGER,
  server_revision INTEGER NOT NULL,
  status TEXT NOT NULL,
  created_at TEXT NOT NULL,
  resolved_at TEXT
);

CREATE INDEX idx_conflict_records_scope_status ON conflict_records (scope_type, scope_id, status, created_at DESC);

CREATE TABLE asset_blobs (
  hash TEXT PRIMARY KEY,
  kind TEXT NOT NULL,
  mime_type TEXT,
  size_bytes INTEGER,
  width INTEGER,
  height INTEGER,
  duration_seconds REAL,
  generation_source_json TEXT NOT NULL DEFAULT '{}',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE asset_files (
  id TEXT PRIMARY KEY,
  blob_hash TEXT NOT NULL REFERENCES asset_blobs (hash) ON DELETE CASCADE,
  file_path TEXT NOT NULL,
  availability TEXT NOT NULL,
  last_checked_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE INDEX idx_asset_files_blob_hash ON asset_files (blob_hash);

CREATE TABLE local_settings (
  key TEXT PRIMARY KEY,
  value_json TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
