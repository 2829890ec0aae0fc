CREATE TABLE script_shot_links (
  episode_id TEXT NOT NULL REFERENCES episodes (id) ON DELETE CASCADE,
  shot_id TEXT NOT NULL UNIQUE REFERENCES shots (id) ON DELETE CASCADE,
  source_script_window_id TEXT NOT NULL,
  source_script_shot_id TEXT NOT NULL,
  source_snapshot_json TEXT NOT NULL DEFAULT '{}',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT,
  PRIMARY KEY (episode_id, source_script_window_id, source_script_shot_id)
);

CREATE INDEX idx_script_shot_links_source ON script_shot_links (source_script_window_id, source_script_shot_id);
