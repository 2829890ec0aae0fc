CREATE TABLE local_assistant_events (
  sequence INTEGER PRIMARY KEY AUTOINCREMENT,
  conversation_id TEXT NOT NULL REFERENCES local_assistant_conversations (id) ON DELETE CASCADE,
  event_key TEXT NOT NULL,
  type TEXT NOT NULL,
  payload_json TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  UNIQUE (conversation_id, event_key)
);

CREATE TRIGGER local_assistant_events_immutable
BEFORE UPDATE ON local_assistant_events
BEGIN
  SELECT raise(ABORT, 'Assistant events are append-only');
END;

CREATE TABLE local_assistant_evidence (
  id TEXT NOT NULL,
  conversation_id TEXT NOT NULL REFERENCES local_assistant_conversations (id) ON DELETE CASCADE,
  payload_json TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  PRIMARY KEY (conversation_id, id)
);

CREATE TRIGGER local_assistant_evidence_immutable
BEFORE UPDATE ON local_assistant_evidence
BEGIN
  SELECT raise(ABORT, 'Assistant evidence is immutable');
END;

CREATE TABLE local_assistant_operations (
  id TEXT PRIMARY KEY,
  conversation_id TEXT NOT NULL REFERENCES local_assistant_conversations (id) ON DELETE CASCADE,
  request_id TEXT NOT NULL,
  tool TEXT NOT NULL,
  input_hash TEXT NOT NULL,
  status TEXT NOT NULL,
  result_id TEXT,
  task_ids_json TEXT NOT NULL DEFAULT '[]',
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE INDEX idx_assistant_operation_request ON local_assistant_operations (conversation_id, request_id);

CREATE TABLE local_assistant_budget_reservations (
  conversation_id TEXT NOT NULL REFERENCES local_assistant_conversations (id) ON DELETE CASCADE,
  request_id TEXT NOT NULL,
  id TEXT NOT NULL,
  kind TEXT NOT NULL,
  tokens INTEGER NOT NULL,
  credits REAL NOT NULL,
  count INTEGER NOT NULL,
  settled INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (conversation_id, request_id, id)
);

CREATE TABLE local_generation_operation_tasks (
  owner_key TEXT NOT NULL,
  operation_id TEXT NOT NULL,
  ordinal INTEGER NOT NULL,
  input_hash TEXT NOT NULL,
  task_id TEXT NOT NULL,
  PRIMARY KEY (owner_key, operation_id, ordinal)
);
