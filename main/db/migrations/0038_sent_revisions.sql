-- The revisions that this device has sent and not passed with its pulls yet. They needn't come back to it.
CREATE TABLE sent_revisions (
  workspace_id TEXT NOT NULL,
  server_revision INTEGER NOT NULL,
  PRIMARY KEY (workspace_id, server_revision)
) WITHOUT ROWID;

-- Where a device had the same as the cloud out of a workspace folder, it remembered that they had nothing in common. Without the
-- entry it is read anew.
DELETE FROM synced_snapshots WHERE payload_json = '{}';
