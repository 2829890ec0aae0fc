-- What this device has deleted of a project or world, as it and the cloud last had it in common. When the deletion is undone, only
-- beside it can be told what another device has changed meanwhile.
CREATE TABLE synced_deletions (
  workspace_id TEXT NOT NULL,
  entity_type TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  path_json TEXT NOT NULL,
  part_json TEXT NOT NULL,
  deleted_at TEXT NOT NULL,
  PRIMARY KEY (workspace_id, entity_type, entity_id, path_json)
);
