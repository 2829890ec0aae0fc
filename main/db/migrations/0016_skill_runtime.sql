CREATE TABLE local_skill_packages (
  id TEXT NOT NULL,
  version TEXT NOT NULL,
  manifest_json TEXT NOT NULL,
  source TEXT,
  enabled INTEGER NOT NULL DEFAULT 1 CHECK (enabled IN (0, 1)),
  installed_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (id, version)
);

CREATE TABLE local_skill_ab_tests (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
  project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
  episode_id TEXT,
  title TEXT NOT NULL,
  skill_id TEXT NOT NULL,
  skill_version TEXT NOT NULL,
  input_json TEXT NOT NULL DEFAULT '{}',
  metrics_json TEXT NOT NULL DEFAULT '[]',
  baseline_run_id TEXT NOT NULL,
  skill_run_id TEXT NOT NULL,
  scores_json TEXT NOT NULL DEFAULT '[]',
  status TEXT NOT NULL CHECK (status IN ('running', 'completed')),
  created_at TEXT NOT NULL,
  completed_at TEXT,
  updated_at TEXT NOT NULL
);

CREATE TABLE local_skill_runs (
  id TEXT PRIMARY KEY,
  skill_id TEXT NOT NULL,
  skill_version TEXT NOT NULL,
  workspace_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
  project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
  episode_id TEXT,
  session_id TEXT,
  ab_test_id TEXT REFERENCES local_skill_ab_tests (id) ON DELETE SET NULL,
  variant TEXT NOT NULL CHECK (variant IN ('baseline', 'skill')),
  status TEXT NOT NULL CHECK (status IN ('running', 'completed', 'degraded', 'failed', 'canceled')),
  input_json TEXT NOT NULL DEFAULT '{}',
  output_json TEXT,
  loaded_modules_json TEXT NOT NULL DEFAULT '[]',
  quality_gates_json TEXT NOT NULL DEFAULT '[]',
  degradations_json TEXT NOT NULL DEFAULT '[]',
  notes_json TEXT NOT NULL DEFAULT '[]',
  created_at TEXT NOT NULL,
  completed_at TEXT,
  updated_at TEXT NOT NULL
);

CREATE INDEX idx_local_skill_runs_project_created ON local_skill_runs (project_id, created_at DESC);
CREATE INDEX idx_local_skill_runs_skill_status ON local_skill_runs (skill_id, skill_version, status, created_at DESC);
CREATE INDEX idx_local_skill_ab_tests_project_created ON local_skill_ab_tests (project_id, created_at DESC);
