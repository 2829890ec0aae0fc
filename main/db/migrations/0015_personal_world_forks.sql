CREATE TABLE personal_world_forks (
  owner_id TEXT NOT NULL,
  source_world_id TEXT NOT NULL REFERENCES worlds (id),
  target_world_id TEXT NOT NULL UNIQUE REFERENCES worlds (id),
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (owner_id, source_world_id)
);

CREATE INDEX idx_personal_world_forks_owner_target ON personal_world_forks (owner_id, target_world_id);
