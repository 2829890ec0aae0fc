import { randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import {
  type ShotCreativeContract,
  type ShotModuleContribution,
  type ShotModulePlanEntry,
  validateShotModulePlanEntries,
} from '#schema/production/shots/shot-module-plan'
import type {
  ShotModulePlan,
  ShotModulePlanInput,
  ShotTakeEvidenceSource,
  ShotTakeReview,
  ShotTakeReviewInput,
  ShotTakeVerdict,
} from '#schema/production/shots/shot-creative'
import { parseJsonObject, readJsonArray, readJsonObject } from '../json-column'
import { timestamp } from '../timestamp'

interface ModulePlanRow {
  id: string
  shot_id: string
  skill_run_id: string | null
  goal: string
  modules_json: string
  contributions_json: string
  composed_contract_json: string | null
  composition_version: number
  created_at: string
  updated_at: string
}

interface TakeReviewRow {
  id: string
  shot_id: string
  task_id: string
  skill_run_id: string | null
  verdict: ShotTakeVerdict
  evidence_source: ShotTakeEvidenceSource
  evidence: string
  scores_json: string
  weighted_score: number
  changed_variable: string | null
  next_action: string
  accepted_for_continuity: number
  observed_end_state: string | null
  created_at: string
}

/** How production shots are directed, and how their generated videos were judged. */
export class ShotCreativeRepository {
  readonly #db: Database

  constructor(db: Database) {
    this.#db = db
  }

  createModulePlan(input: ShotModulePlanInput): ShotModulePlan {
    validateShotModulePlanEntries(input.modules)
    const id = `shot_module_plan_${randomUUID()}`
    this.#db
      .prepare(
        `INSERT INTO local_shot_module_plans (id, shot_id, skill_run_id, goal, modules_json, created_at, updated_at)
        VALUES (@id, @shotId, @skillRunId, @goal, @modules, @time, @time)`,
      )
      .run({
        id,
        shotId: input.shotId,
        skillRunId: input.skillRunId ?? null,
        goal: input.goal.trim(),
        modules: JSON.stringify(input.modules),
        time: timestamp(),
      })
    return this.requireModulePlan(id)
  }

  getModulePlan(planId: string): ShotModulePlan | null {
    const row = this.#db.prepare<[string], ModulePlanRow>('SELECT * FROM local_shot_module_plans WHERE id = ?').get(planId)
    return row ? toModulePlan(row) : null
  }

  requireModulePlan(planId: string): ShotModulePlan {
    const plan = this.getModulePlan(planId)
    if (!plan) throw new Error(`Shot module plan ${planId} was not found.`)
    return plan
  }

  listModulePlans(shotId: string): ShotModulePlan[] {
    return this.#db
      .prepare<[string], ModulePlanRow>('SELECT * FROM local_shot_module_plans WHERE shot_id = ? ORDER BY updated_at DESC, rowid DESC')
      .all(shotId)
      .map(toModulePlan)
  }

  /** Replaces the plan's latest composition. */
  saveComposition(
    composition: { planId: string; contributions: ShotModuleContribution[] },
    contract: ShotCreativeContract,
  ): ShotModulePlan {
    const { planId, contributions } = composition
    this.#db
      .prepare(
        `UPDATE local_shot_module_plans SET contributions_json = ?, composed_contract_json = ?,
          composition_version = composition_version + 1, updated_at = ?
        WHERE id = ?`,
      )
      .run(JSON.stringify(contributions), JSON.stringify(contract), timestamp(), planId)
    return this.requireModulePlan(planId)
  }

  createTakeReview(input: ShotTakeReviewInput, weightedScore: number): ShotTakeReview {
    const id = `shot_take_review_${randomUUID()}`
    this.#db
      .prepare(
        `INSERT INTO local_shot_take_reviews (id, shot_id, task_id, skill_run_id, verdict, evidence_source, evidence, scores_json,
          weighted_score, changed_variable, next_action, accepted_for_continuity, observed_end_state, created_at)
        VALUES (@id, @shotId, @taskId, @skillRunId, @verdict, @evidenceSource, @evidence, @scores, @weightedScore,
          @changedVariable, @nextAction, @acceptedForContinuity, @observedEndState, @time)`,
      )
      .run({
        id,
        shotId: input.shotId,
        taskId: input.taskId,
        skillRunId: input.skillRunId ?? null,
        verdict: input.verdict,
        evidenceSource: input.evidenceSource,
        evidence: input.evidence.trim(),
        scores: JSON.stringify(input.scores),
        weightedScore,
        changedVariable: input.changedVariable?.trim() || null,
        nextAction: input.nextAction.trim(),
        acceptedForContinuity: input.acceptedForContinuity === true ? 1 : 0,
        observedEndState: input.observedEndState?.trim() || null,
        time: timestamp(),
      })
    return this.requireTakeReview(id)
  }

  getTakeReview(reviewId: string): ShotTakeReview | null {
    return this.#findTakeReview('id', reviewId)
  }

  /** A generated video has at most one review. */
  getTakeReviewByTaskId(taskId: string): ShotTakeReview | null {
    return this.#findTakeReview('task_id', taskId)
  }

  requireTakeReview(reviewId: string): ShotTakeReview {
    const review = this.getTakeReview(reviewId)
    if (!review) throw new Error(`Shot take review ${reviewId} was not found.`)
    return review
  }

  listTakeReviews(shotId: string): ShotTakeReview[] {
    return this.#db
      .prepare<[string], TakeReviewRow>('SELECT * FROM local_shot_take_reviews WHERE shot_id = ? ORDER BY created_at DESC, rowid DESC')
      .all(shotId)
      .map(toTakeReview)
  }

  #findTakeReview(column: 'id' | 'task_id', value: string): ShotTakeReview | null {
    const row = this.#db.prepare<[string], TakeReviewRow>(`SELECT * FROM local_shot_take_reviews WHERE ${column} = ?`).get(value)
    return row ? toTakeReview(row) : null
  }
}

function toModulePlan(row: ModulePlanRow): ShotModulePlan {
  return {
    id: row.id,
    shotId: row.shot_id,
    skillRunId: row.skill_run_id ?? undefined,
    goal: row.goal,
    modules: readJsonArray(row.modules_json) as ShotModulePlanEntry[],
    contributions: readJsonArray(row.contributions_json) as ShotModuleContribution[],
    composedContract: (parseJsonObject(row.composed_contract_json) as ShotCreativeContract | null) ?? undefined,
    compositionVersion: row.composition_version,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

function toTakeReview(row: TakeReviewRow): ShotTakeReview {
  return {
    id: row.id,
    shotId: row.shot_id,
    taskId: row.task_id,
    skillRunId: row.skill_run_id ?? undefined,
    verdict: row.verdict,
    evidenceSource: row.evidence_source,
    evidence: row.evidence,
    scores: readJsonObject(row.scores_json),
    weightedScore: row.weighted_score,
    changedVariable: row.changed_variable ?? undefined,
    nextAction: row.next_action,
    acceptedForContinuity: row.accepted_for_continuity === 1,
    observedEndState: row.observed_end_state ?? undefined,
    createdAt: row.created_at,
  }
}
