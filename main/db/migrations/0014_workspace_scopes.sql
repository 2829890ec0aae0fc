-- The rows of this table were projects all along. Foreign keys of other tables follow the new name.
ALTER TABLE workspaces RENAME TO projects;

CREATE TABLE workspaces (
  id TEXT PRIMARY KEY,
  kind TEXT NOT NULL CHECK (kind IN ('local_shared', 'personal', 'team')),
  owner_id TEXT,
  team_id TEXT,
  name TEXT NOT NULL,
  sync_mode TEXT NOT NULL DEFAULT 'local_only' CHECK (sync_mode IN ('local_only', 'manual', 'automatic')),
  remote_id TEXT,
  local_revision INTEGER NOT NULL DEFAULT 1,
  server_revision INTEGER,
  sync_status TEXT NOT NULL DEFAULT 'local' CHECK (sync_status IN ('local', 'pending', 'synced', 'conflict', 'deleted')),
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT,
  CHECK (
    (kind = 'local_shared' AND owner_id IS NULL AND team_id IS NULL)
    OR (kind = 'personal' AND owner_id IS NOT NULL AND team_id IS NULL)
    OR (kind = 'team' AND team_id IS NOT NULL)
  )
);

CREATE UNIQUE INDEX idx_workspaces_personal_owner ON workspaces (owner_id) WHERE kind = 'personal' AND deleted_at IS NULL;
CREATE UNIQUE INDEX idx_workspaces_team ON workspaces (team_id) WHERE kind = 'team' AND deleted_at IS NULL;
CREATE INDEX idx_workspaces_kind_updated ON workspaces (kind, updated_at DESC);

INSERT INTO workspaces (id, kind, name, sync_mode, sync_status, created_at, updated_at)
SELECT 'workspace_local_shared', 'local_shared', 'Local', 'local_only', 'local', now, now
FROM (SELECT strftime('%Y-%m-%dT%H:%M:%fZ', 'now') AS now);

ALTER TABLE projects ADD COLUMN workspace_id TEXT REFERENCES workspaces (id);
UPDATE projects SET workspace_id = 'workspace_local_shared';
CREATE INDEX idx_projects_workspace_updated ON projects (workspace_id, updated_at DESC);

ALTER TABLE worlds ADD COLUMN workspace_id TEXT REFERENCES workspaces (id);
UPDATE worlds SET workspace_id = 'workspace_local_shared';
CREATE INDEX idx_worlds_workspace_updated ON worlds (workspace_id, updated_at DESC);

CREATE TABLE blob_workspace_refs (
  blob_hash TEXT NOT NULL REFERENCES asset_blobs (hash) ON DELETE CASCADE,
  workspace_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
  reference_type TEXT NOT NULL,
  reference_id TEXT NOT NULL,
  created_at TEXT NOT NULL,
  PRIMARY KEY (blob_hash, workspace_id, reference_type, reference_id)
);

CREATE INDEX idx_blob_workspace_refs_workspace ON blob_workspace_refs (workspace_id, blob_hash);

INSERT OR IGNORE INTO blob_workspace_refs
SELECT assets.blob_hash, worlds.workspace_id, 'character_asset', assets.id, assets.created_at
FROM character_assets AS assets
JOIN characters ON characters.id = assets.character_id
JOIN worlds ON worlds.id = characters.world_id
WHERE assets.deleted_at IS NULL;

INSERT OR IGNORE INTO blob_workspace_refs
SELECT assets.blob_hash, worlds.workspace_id, 'scene_asset', assets.id, assets.created_at
FROM scene_assets AS assets
JOIN scenes ON scenes.id = assets.scene_id
JOIN worlds ON worlds.id = scenes.world_id
WHERE assets.deleted_at IS NULL;

INSERT OR IGNORE INTO blob_workspace_refs
SELECT assets.blob_hash, worlds.workspace_id, 'prop_asset', assets.id, assets.created_at
FROM prop_assets AS assets
JOIN props ON props.id = assets.prop_id
JOIN worlds ON worlds.id = props.world_id
WHERE assets.deleted_at IS NULL;

INSERT OR IGNORE INTO blob_workspace_refs
SELECT assets.blob_hash, worlds.workspace_id, 'world_shared_asset', assets.id, assets.created_at
FROM world_shared_assets AS assets
JOIN worlds ON worlds.id = assets.world_id
WHERE assets.deleted_at IS NULL;

INSERT OR IGNORE INTO blob_workspace_refs
SELECT drafts.blob_hash, coalesce(projects.workspace_id, worlds.workspace_id), 'draft_asset', drafts.id, drafts.created_at
FROM world_draft_assets AS drafts
LEFT JOIN projects ON projects.id = drafts.project_id
LEFT JOIN worlds ON worlds.id = drafts.world_id
WHERE drafts.deleted_at IS NULL AND coalesce(projects.workspace_id, worlds.workspace_id) IS NOT NULL;

INSERT OR IGNORE INTO blob_workspace_refs
SELECT blobs.hash, coalesce(workspaces.id, 'workspace_local_shared'), 'generated_asset', blobs.hash, blobs.created_at
FROM (
  SELECT hash, created_at, CASE WHEN json_valid(generation_source_json) THEN generation_source_json END AS generation_source
  FROM asset_blobs
  WHERE hash IN (SELECT blob_hash FROM asset_files WHERE availability = 'available')
) AS blobs
LEFT JOIN workspaces ON workspaces.id = generation_source ->> '$.workspaceId';

ALTER TABLE local_generation_tasks ADD COLUMN workspace_id TEXT REFERENCES workspaces (id);
ALTER TABLE local_generation_tasks ADD COLUMN actor_type TEXT NOT NULL DEFAULT 'anonymous';
ALTER TABLE local_generation_tasks ADD COLUMN actor_id TEXT;
ALTER TABLE local_generation_tasks ADD COLUMN billing_owner_id TEXT;
UPDATE local_generation_tasks SET workspace_id = 'workspace_local_shared';
CREATE INDEX idx_local_generation_tasks_workspace_status ON local_generation_tasks (workspace_id, status, created_at DESC);

CREATE TABLE workspace_memberships (
  workspace_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
  principal_type TEXT NOT NULL CHECK (principal_type IN ('user', 'service')),
  principal_id TEXT NOT NULL,
  role TEXT NOT NULL CHECK (role IN ('owner', 'admin', 'editor', 'viewer')),
  permissions_json TEXT NOT NULL DEFAULT '[]',
  status TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('invited', 'active', 'suspended', 'removed')),
  invited_by_actor_id TEXT,
  server_revision INTEGER,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT,
  PRIMARY KEY (workspace_id, principal_type, principal_id)
);

CREATE INDEX idx_workspace_memberships_principal ON workspace_memberships (principal_type, principal_id, status);

CREATE TABLE sync_operations (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
  entity_type TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  operation_type TEXT NOT NULL CHECK (operation_type IN ('upsert', 'delete')),
  payload_json TEXT NOT NULL DEFAULT '{}',
  base_server_revision INTEGER,
  actor_type TEXT NOT NULL DEFAULT 'user' CHECK (actor_type IN ('anonymous', 'user', 'service')),
  actor_id TEXT,
  billing_owner_id TEXT,
  client_id TEXT NOT NULL,
  idempotency_key TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'pushing', 'synced', 'conflict', 'failed')),
  error_json TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE UNIQUE INDEX idx_sync_operations_idempotency ON sync_operations (idempotency_key);
CREATE INDEX idx_sync_operations_workspace_status ON sync_operations (workspace_id, status, created_at);

CREATE TABLE sync_conflicts (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
  operation_id TEXT NOT NULL REFERENCES sync_operations (id) ON DELETE CASCADE,
  entity_type TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  local_payload_json TEXT NOT NULL,
  remote_payload_json TEXT NOT NULL,
  base_server_revision INTEGER,
  server_revision INTEGER NOT NULL,
  resolution TEXT,
  status TEXT NOT NULL DEFAULT 'unresolved' CHECK (status IN ('unresolved', 'resolved')),
  created_at TEXT NOT NULL,
  resolved_at TEXT
);

CREATE INDEX idx_sync_conflicts_workspace_status ON sync_conflicts (workspace_id, status, created_at DESC);

CREATE TABLE workspace_entity_sync_state (
  workspace_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
  entity_type TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  server_revision INTEGER,
  dirty INTEGER NOT NULL DEFAULT 0 CHECK (dirty IN (0, 1)),
  last_synced_at TEXT,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (workspace_id, entity_type, entity_id)
);

CREATE INDEX idx_workspace_entity_sync_dirty ON workspace_entity_sync_state (workspace_id, dirty, updated_at);

CREATE TABLE legacy_account_store_imports (
  account_key TEXT PRIMARY KEY,
  user_id TEXT NOT NULL,
  source_database_path TEXT NOT NULL,
  imported_at TEXT NOT NULL
);
