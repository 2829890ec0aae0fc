CREATE TABLE local_shot_module_plans (
  id TEXT PRIMARY KEY,
  shot_id TEXT NOT NULL REFERENCES shots (id) ON DELETE CASCADE,
  skill_run_id TEXT REFERENCES local_skill_runs (id) ON DELETE SET NULL,
  goal TEXT NOT NULL,
  modules_json TEXT NOT NULL DEFAULT '[]',
  contributions_json TEXT NOT NULL DEFAULT '[]',
  composed_contract_json TEXT,
  composition_version INTEGER NOT NULL DEFAULT 0 CHECK (composition_version >= 0),
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE INDEX idx_local_shot_module_plans_shot_updated ON local_shot_module_plans (shot_id, updated_at DESC);
CREATE INDEX idx_local_shot_module_plans_skill_run ON local_shot_module_plans (skill_run_id, updated_at DESC);

CREATE TABLE local_shot_take_reviews (
  id TEXT PRIMARY KEY,
  shot_id TEXT NOT NULL REFERENCES shots (id) ON DELETE CASCADE,
  task_id TEXT NOT NULL UNIQUE REFERENCES local_generation_tasks (id) ON DELETE CASCADE,
  skill_run_id TEXT REFERENCES local_skill_runs (id) ON DELETE SET NULL,
  verdict TEXT NOT NULL CHECK (verdict IN ('keep', 'fix_in_post', 'edit_one_layer', 'reroll', 'rewrite_reanchor')),
  evidence_source TEXT NOT NULL CHECK (evidence_source IN ('client_observed', 'user_reported')),
  evidence TEXT NOT NULL,
  scores_json TEXT NOT NULL,
  weighted_score REAL NOT NULL CHECK (weighted_score BETWEEN 0 AND 100),
  changed_variable TEXT,
  next_action TEXT NOT NULL,
  accepted_for_continuity INTEGER NOT NULL DEFAULT 0 CHECK (accepted_for_continuity IN (0, 1)),
  observed_end_state TEXT,
  created_at TEXT NOT NULL
);

CREATE INDEX idx_local_shot_take_reviews_shot_created ON local_shot_take_reviews (shot_id, created_at DESC);
CREATE INDEX idx_local_shot_take_reviews_skill_run ON local_shot_take_reviews (skill_run_id, created_at DESC);
