CREATE TABLE episodes (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
  show_id TEXT,
  source_script_window_id TEXT,
  episode_index INTEGER NOT NULL DEFAULT 0,
  title TEXT NOT NULL DEFAULT '',
  source_ref_json TEXT NOT NULL DEFAULT '[]',
  target_duration_seconds REAL,
  status TEXT NOT NULL DEFAULT 'draft',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE INDEX idx_episodes_project_updated ON episodes (project_id, updated_at DESC);
CREATE INDEX idx_episodes_source_script ON episodes (source_script_window_id);

CREATE TABLE shots (
  id TEXT PRIMARY KEY,
  episode_id TEXT NOT NULL REFERENCES episodes (id) ON DELETE CASCADE,
  scene_id TEXT,
  shot_index INTEGER NOT NULL DEFAULT 0,
  prompt TEXT NOT NULL DEFAULT '',
  dialogue TEXT,
  camera_json TEXT NOT NULL DEFAULT '{}',
  emotion TEXT,
  duration_seconds REAL,
  reference_policy_json TEXT NOT NULL DEFAULT '{}',
  status TEXT NOT NULL DEFAULT 'draft',
  revision INTEGER NOT NULL DEFAULT 1,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE INDEX idx_shots_episode_index ON shots (episode_id, shot_index);
