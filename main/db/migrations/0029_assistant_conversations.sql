-- Unlike the rest of the schema, the assistant's tables hold times as milliseconds since the Unix epoch.
CREATE TABLE local_assistant_conversations (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
  owner_key TEXT NOT NULL,
  title TEXT NOT NULL,
  engine TEXT NOT NULL,
  state_json TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE INDEX idx_assistant_conversations_scope
ON local_assistant_conversations (project_id, owner_key, updated_at DESC, id DESC);

CREATE TABLE local_assistant_selections (
  project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
  owner_key TEXT NOT NULL,
  conversation_id TEXT REFERENCES local_assistant_conversations (id) ON DELETE SET NULL,
  PRIMARY KEY (project_id, owner_key)
);
