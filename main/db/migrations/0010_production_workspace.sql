CREATE TABLE shows (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
  world_id TEXT REFERENCES worlds (id),
  title TEXT NOT NULL DEFAULT '',
  synopsis TEXT,
  format_json TEXT NOT NULL DEFAULT '{}',
  status TEXT NOT NULL DEFAULT 'draft',
  revision INTEGER NOT NULL DEFAULT 1,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE INDEX idx_shows_project_updated ON shows (project_id, updated_at DESC);
CREATE INDEX idx_shows_world_updated ON shows (world_id, updated_at DESC);
CREATE UNIQUE INDEX idx_shows_project_title_active ON shows (project_id, title COLLATE NOCASE) WHERE deleted_at IS NULL;

-- Existing episodes move into one show of their project. A project whose world is unset, or gone, gets none.
INSERT OR IGNORE INTO shows (id, project_id, world_id, title, created_at, updated_at)
SELECT
  'show_legacy_' || projects.id,
  projects.id,
  projects.active_world_id,
  projects.name,
  min(episodes.created_at),
  max(episodes.updated_at)
FROM workspaces AS projects
JOIN worlds ON worlds.id = projects.active_world_id
JOIN episodes ON episodes.project_id = projects.id AND episodes.deleted_at IS NULL
GROUP BY projects.id;

UPDATE episodes
SET show_id = 'show_legacy_' || project_id
WHERE show_id IS NULL AND 'show_legacy_' || project_id IN (SELECT id FROM shows WHERE deleted_at IS NULL);

CREATE INDEX idx_episodes_show_index ON episodes (show_id, episode_index);

CREATE TABLE world_asset_revision_snapshots (
  entity_kind TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  entity_revision INTEGER NOT NULL,
  asset_role TEXT NOT NULL,
  blob_hash TEXT NOT NULL REFERENCES asset_blobs (hash),
  label TEXT,
  created_at TEXT NOT NULL,
  PRIMARY KEY (entity_kind, entity_id, entity_revision, asset_role)
);

CREATE INDEX idx_world_asset_revision_lookup
ON world_asset_revision_snapshots (entity_kind, entity_id, asset_role, entity_revision DESC);

INSERT OR IGNORE INTO world_asset_revision_snapshots
SELECT 'character', characters.id, characters.revision, assets.role, assets.blob_hash, assets.label, assets.created_at
FROM character_assets AS assets
JOIN characters ON characters.id = assets.character_id
WHERE assets.deleted_at IS NULL;

INSERT OR IGNORE INTO world_asset_revision_snapshots
SELECT 'scene', scenes.id, scenes.revision, coalesce(assets.role, 'reference'), assets.blob_hash, assets.label, assets.created_at
FROM scene_assets AS assets
JOIN scenes ON scenes.id = assets.scene_id
WHERE assets.deleted_at IS NULL;

INSERT OR IGNORE INTO world_asset_revision_snapshots
SELECT 'prop', props.id, props.revision, coalesce(assets.role, 'reference'), assets.blob_hash, assets.label, assets.created_at
FROM prop_assets AS assets
JOIN props ON props.id = assets.prop_id
WHERE assets.deleted_at IS NULL;

INSERT OR IGNORE INTO world_asset_revision_snapshots
SELECT 'character', voices.id, voices.revision, 'voice_profile', asset_blobs.hash, profile ->> '$.sampleFileName', voices.updated_at
FROM (
  SELECT id, revision, updated_at, CASE WHEN json_valid(voice_profile_json) THEN voice_profile_json END AS profile
  FROM characters
) AS voices
JOIN asset_blobs ON asset_blobs.hash = profile ->> '$.sampleBlobHash';
