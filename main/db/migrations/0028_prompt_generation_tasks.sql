-- A check can't be altered in place, so the table is rebuilt. Dropping the old one deletes the take reviews
-- that refer to it.
CREATE TEMP TABLE kept_take_reviews AS SELECT * FROM local_shot_take_reviews;

CREATE TABLE local_generation_tasks_0028 (
  id TEXT PRIMARY KEY,
  kind TEXT NOT NULL CHECK (kind IN ('image', 'video', 'prompt')),
  status TEXT NOT NULL CHECK (status IN ('queued', 'running', 'completed', 'failed', 'canceled')),
  input_json TEXT NOT NULL DEFAULT '{}',
  result_json TEXT,
  error TEXT,
  provider_task_id TEXT,
  cancel_requested INTEGER NOT NULL DEFAULT 0 CHECK (cancel_requested IN (0, 1)),
  created_at TEXT NOT NULL,
  started_at TEXT,
  completed_at TEXT,
  updated_at TEXT NOT NULL,
  workspace_id TEXT REFERENCES workspaces (id),
  actor_type TEXT NOT NULL DEFAULT 'anonymous',
  actor_id TEXT,
  billing_owner_id TEXT
);

INSERT INTO local_generation_tasks_0028 SELECT * FROM local_generation_tasks;

DROP TABLE local_generation_tasks;
ALTER TABLE local_generation_tasks_0028 RENAME TO local_generation_tasks;

CREATE INDEX idx_local_generation_tasks_status_created ON local_generation_tasks (status, created_at DESC);
CREATE INDEX idx_local_generation_tasks_kind_created ON local_generation_tasks (kind, created_at DESC);
CREATE INDEX idx_local_generation_tasks_workspace_status ON local_generation_tasks (workspace_id, status, created_at DESC);

INSERT INTO local_shot_take_reviews SELECT * FROM kept_take_reviews;
DROP TABLE kept_take_reviews;
