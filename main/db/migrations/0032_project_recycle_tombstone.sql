-- A project in the recycle bin keeps its production rows, media history and assistant records.
ALTER TABLE projects ADD COLUMN deleted_at TEXT;

CREATE INDEX projects_active_workspace ON projects (workspace_id, deleted_at);
