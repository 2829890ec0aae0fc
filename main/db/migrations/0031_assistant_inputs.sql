CREATE TABLE local_assistant_inputs (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
  owner_key TEXT NOT NULL,
  manifest_json TEXT NOT NULL,
  created_at INTEGER NOT NULL
);

CREATE INDEX idx_assistant_inputs_scope ON local_assistant_inputs (project_id, owner_key);
