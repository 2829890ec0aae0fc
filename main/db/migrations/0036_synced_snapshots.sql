-- What this device and the cloud last had in common of each project and world. Only beside it can be told what either side has
-- changed since, and what it has deleted.
CREATE TABLE synced_snapshots (
  workspace_id TEXT NOT NULL,
  entity_type TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  server_revision INTEGER NOT NULL,
  payload_json TEXT NOT NULL,
  PRIMARY KEY (workspace_id, entity_type, entity_id)
);
