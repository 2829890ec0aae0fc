/*
 * Describes the rows of the skill tables as SQLite returns them and turns them into the records
 * the program works with. Column names change to camel case, JSON text is parsed and, in runs and
 * tests, null in an optional column becomes undefined. The conversion goes one way; writing rows
 * is left to the repository's own statements.
 */
import type {
  SkillAbMetric,
  SkillAbScore,
  SkillAbTest,
  SkillDegradation,
  SkillPackage,
  SkillQualityGate,
  SkillRun,
  SkillRunStatus,
  SkillRunVariant,
} from '#schema/records/skill-run'
import { parseJsonObject, readJsonArray, readJsonObject } from '../json-column'

export interface SkillPackageRow {
  id: string
  version: string
  manifest_json: string
  source: string | null
  /**
   * A number, as SQLite has no boolean type; 1 means enabled.
   */
  enabled: number
  installed_at: string
  updated_at: string
}

export interface SkillRunRow {
  id: string
  skill_id: string
  skill_version: string
  workspace_id: string
  project_id: string
  episode_id: string | null
  session_id: string | null
  ab_test_id: string | null
  variant: SkillRunVariant
  status: SkillRunStatus
  input_json: string
  /**
   * Null until an update or the end of the run brings an output.
   */
  output_json: string | null
  loaded_modules_json: string
  quality_gates_json: string
  degradations_json: string
  notes_json: string
  created_at: string
  completed_at: string | null
  updated_at: string
}

export interface SkillAbTestRow {
  id: string
  workspace_id: string
  project_id: string
  episode_id: string | null
  title: string
  skill_id: string
  skill_version: string
  input_json: string
  metrics_json: string
  baseline_run_id: string
  skill_run_id: string
  /**
   * Holds at most one score for each variant, since scoring a variant again replaces its entry.
   */
  scores_json: string
  status: SkillAbTest['status']
  status_reason: string | null
  created_at: string
  completed_at: string | null
  updated_at: string
}

/**
 * Anything but 1 in `enabled` reads as disabled. `source` keeps its null, unlike the optional
 * fields of runs and tests.
 */
export function toSkillPackage(row: SkillPackageRow): SkillPackage {
  return {
    id: row.id,
    version: row.version,
    manifest: readJsonObject(row.manifest_json),
    source: row.source,
    enabled: row.enabled === 1,
    installedAt: row.installed_at,
    updatedAt: row.updated_at,
  }
}

/**
 * The casts on the parsed lists inform the type checker alone; nothing here checks the shape of
 * their items, so they must be written in the shape that is read.
 */
export function toSkillRun(row: SkillRunRow): SkillRun {
  return {
    id: row.id,
    skillId: row.skill_id,
    skillVersion: row.skill_version,
    workspaceId: row.workspace_id,
    projectId: row.project_id,
    episodeId: row.episode_id ?? undefined,
    sessionId: row.session_id ?? undefined,
    abTestId: row.ab_test_id ?? undefined,
    variant: row.variant,
    status: row.status,
    input: readJsonObject(row.input_json),
    output: parseJsonObject(row.output_json) ?? undefined,
    loadedModules: readJsonArray(row.loaded_modules_json) as SkillRun['loadedModules'],
    qualityGates: readJsonArray(row.quality_gates_json) as SkillQualityGate[],
    degradations: readJsonArray(row.degradations_json) as SkillDegradation[],
    notes: readJsonArray(row.notes_json) as string[],
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    completedAt: row.completed_at ?? undefined,
  }
}

/**
 * A column added to the test has to be added here too, or it won't reach the callers. The lists
 * are cast without a check, as in `toSkillRun`.
 */
export function toSkillAbTest(row: SkillAbTestRow): SkillAbTest {
  return {
    id: row.id,
    workspaceId: row.workspace_id,
    projectId: row.project_id,
    episodeId: row.episode_id ?? undefined,
    title: row.title,
    skillId: row.skill_id,
    skillVersion: row.skill_version,
    input: readJsonObject(row.input_json),
    metrics: readJsonArray(row.metrics_json) as SkillAbMetric[],
    baselineRunId: row.baseline_run_id,
    skillRunId: row.skill_run_id,
    scores: readJsonArray(row.scores_json) as SkillAbScore[],
    status: row.status,
    statusReason: row.status_reason ?? undefined,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    completedAt: row.completed_at ?? undefined,
  }
}
