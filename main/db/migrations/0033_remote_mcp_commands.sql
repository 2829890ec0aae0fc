CREATE TABLE remote_mcp_commands (
  id TEXT PRIMARY KEY,
  device_id TEXT NOT NULL,
  owner_id TEXT NOT NULL,
  workspace_id TEXT NOT NULL,
  request_digest TEXT NOT NULL,
  agent_session_id TEXT NOT NULL,
  generation_submissions INTEGER NOT NULL DEFAULT 0,
  status TEXT NOT NULL CHECK (status IN ('executing', 'completed', 'uncertain')),
  result_json TEXT,
  delivered INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE INDEX idx_remote_mcp_commands_outbox ON remote_mcp_commands (device_id, owner_id, delivered);
CREATE INDEX idx_remote_mcp_commands_allowance ON remote_mcp_commands (device_id, owner_id, agent_session_id);
