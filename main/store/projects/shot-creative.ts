import { composeShotCreativeContract } from '#schema/production/shots/shot-creative-contract'
import { createDefaultShotGenerationContract } from '#schema/production/shots/shot-generation-contract'
import type { ShotCreativeContract, ShotModuleContribution } from '#schema/production/shots/shot-module-plan'
import { calculateShotTakeQualityScore } from '#schema/production/shots/shot-take-quality'
import { toText } from '#schema/record-reading'
import type { ShotRecord } from '#schema/production/shots/shot'
import type {
  ShotModulePlan,
  ShotModulePlanInput,
  ShotTakeReview,
  ShotTakeReviewInput,
  ShotTakeVerdict,
} from '#schema/production/shots/shot-creative'
import type { SkillRunUpdate } from '#schema/records/skill-run'
import type { ShotCreativeRepository } from '../../db'
import type { Production } from './production'
import type { SkillRuns } from '../conversations/skill-runs'
import type { StoreCore } from '../store-core'

const RETAKE_VERDICTS: readonly ShotTakeVerdict[] = ['edit_one_layer', 'reroll', 'rewrite_reanchor']
const CONTINUITY_VERDICTS: readonly ShotTakeVerdict[] = ['keep', 'fix_in_post', 'edit_one_layer']

/** How an outside agent directs single shots, and how it judges what was generated for them. */
export class ShotCreative {
  readonly #core: StoreCore
  readonly #production: Production
  readonly #skills: SkillRuns
  readonly #creative: ShotCreativeRepository

  constructor(core: StoreCore, production: Production, skills: SkillRuns) {
    this.#core = core
    this.#production = production
    this.#skills = skills
    this.#creative = core.repositories.shotCreative
  }

  createShotModulePlan(input: ShotModulePlanInput): ShotModulePlan {
    const { shotId, skillRunId, goal } = input
    return this.#core.write(() => {
      const found = this.#production.requireShot(shotId)
      if (toText(goal) === '') throw new Error('Shot module plan requires a non-empty goal.')
      this.#checkSkillRun(skillRunId, found)
      const plan = this.#creative.createModulePlan(input)
      const moduleIds = plan.modules.map(({ moduleId }) => moduleId).join(', ')
      if (skillRunId) this.#report(skillRunId, { note: `Shot module plan ${plan.id} created for ${shotId}: ${moduleIds}` })
      this.#core.emitChange('skills', { projectId: found.projectId, entityId: plan.id })
      return plan
    })
  }

  /** The latest change first. */
  listShotModulePlans(shotId: string): ShotModulePlan[] {
    return this.#production.getShot(shotId) ? this.#creative.listModulePlans(shotId) : []
  }

  /** Joins what the planned modules have written, and puts it into the shot. */
  composeShotContract({ planId, contributions }: { planId: string; contributions: ShotModuleContribution[] }): {
    plan: ShotModulePlan
    contract: ShotCreativeContract
    shot: ShotRecord
  } {
    return this.#core.write(() => {
      const { shotId, skillRunId, modules } = this.#creative.requireModulePlan(planId)
      const found = this.#production.requireShot(shotId)
      this.#checkSkillRun(skillRunId, found)
      const { contract, shotPatch } = composeShotCreativeContract(modules, contributions)
      const shot = this.#production.updateShot(shotId, shotPatch)
      const plan = this.#creative.saveComposition({ planId, contributions }, contract)
      if (skillRunId) {
        for (const { moduleId } of contributions) this.#report(skillRunId, { moduleId })
        const evidence = `${planId} composition v${plan.compositionVersion}`
        this.#passGate(skillRunId, 'module_plan_composed', 'Shot module plan composed', evidence)
      }
      this.#core.emitChange('skills', { projectId: found.projectId, entityId: planId })
      return { plan, contract, shot }
    })
  }

  /** A review can't be changed. One that accepts the take tells the next shot where this one ended. */
  recordShotTakeReview(input: ShotTakeReviewInput): ShotTakeReview {
    const { shotId, skillRunId, verdict, acceptedForContinuity } = input
    return this.#core.write(() => {
      const found = this.#production.requireShot(shotId)
      const { shot, projectId } = found
      this.#requireReviewableTask(input.taskId, shotId)
      assertCompleteReview(input)
      this.#checkSkillRun(skillRunId, found)
      const review = this.#creative.createTakeReview(input, calculateShotTakeQualityScore(input.scores))
      if (acceptedForContinuity) {
        const contract = shot.generationContract ?? createDefaultShotGenerationContract({ hasSpeech: toText(shot.dialogue) !== '' })
        const continuity = { ...contract.continuity, outgoingState: toText(input.observedEndState) }
        this.#production.updateShot(shotId, { generationContract: { ...contract, continuity } })
      }
      if (skillRunId) {
        const evidence = `${review.id}: ${verdict}, score ${review.weightedScore}`
        this.#passGate(skillRunId, 'take_review_completed', 'Take review completed', evidence)
      }
      this.#core.emitChange('skills', { projectId, entityId: review.id })
      return review
    })
  }

  /** Newest first. */
  listShotTakeReviews(shotId: string): ShotTakeReview[] {
    return this.#production.getShot(shotId) ? this.#creative.listTakeReviews(shotId) : []
  }

  #checkSkillRun(skillRunId: string | undefined, { shot, projectId }: { shot: ShotRecord; projectId: string }): void {
    if (skillRunId) this.#skills.assertSkillRunMatchesShot(skillRunId, projectId, shot.episodeId)
  }

  #requireReviewableTask(taskId: string, shotId: string): void {
    const task = this.#core.repositories.generationTasks.require(taskId)
    if (task.kind !== 'video' || task.status !== 'completed') {
      throw new Error('A Shot take review requires a completed video generation task.')
    }
    if (task.input.shotId !== shotId) throw new Error(`Generation task ${taskId} does not belong to Shot ${shotId}.`)
    if (this.#creative.getTakeReviewByTaskId(taskId)) throw new Error(`Generation task ${taskId} already has a take review.`)
  }

  #passGate(skillRunId: string, gateId: string, label: string, evidence: string): void {
    this.#report(skillRunId, { qualityGate: { gateId, label, required: true, status: 'passed', evidence } })
  }

  #report(skillRunId: string, update: SkillRunUpdate): void {
    this.#core.repositories.skillRuntime.updateRun(skillRunId, update)
  }
}

function assertCompleteReview({
  verdict,
  evidence,
  nextAction,
  changedVariable,
  acceptedForContinuity,
  observedEndState,
}: ShotTakeReviewInput) {
  if (toText(evidence) === '' || toText(nextAction) === '') throw new Error('Take review evidence and nextAction must be non-empty.')
  if (RETAKE_VERDICTS.includes(verdict) && toText(changedVariable) === '') {
    throw new Error(`Take verdict ${verdict} requires one explicit changedVariable.`)
  }
  if (!acceptedForContinuity) return
  if (!CONTINUITY_VERDICTS.includes(verdict)) throw new Error(`Take verdict ${verdict} cannot be accepted for continuity.`)
  if (toText(observedEndState) === '') throw new Error('An accepted continuity take requires a concrete observedEndState.')
}
