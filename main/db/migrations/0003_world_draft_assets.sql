CREATE TABLE world_draft_assets (
  id TEXT PRIMARY KEY,
  project_id TEXT REFERENCES workspaces (id) ON DELETE SET NULL,
  world_id TEXT REFERENCES worlds (id) ON DELETE SET NULL,
  target_kind TEXT NOT NULL,
  label TEXT,
  prompt TEXT,
  blob_hash TEXT NOT NULL REFERENCES asset_blobs (hash),
  mime_type TEXT,
  size_bytes INTEGER,
  source_node_id TEXT,
  generation_source_json TEXT NOT NULL DEFAULT '{}',
  status TEXT NOT NULL DEFAULT 'draft',
  promoted_world_id TEXT REFERENCES worlds (id) ON DELETE SET NULL,
  promoted_entity_id TEXT,
  promoted_asset_id TEXT,
  promoted_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE INDEX idx_world_draft_assets_project_status ON world_draft_assets (project_id, status, updated_at DESC);
CREATE INDEX idx_world_draft_assets_world_status ON world_draft_assets (world_id, status, updated_at DESC);
