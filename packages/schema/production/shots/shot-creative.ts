import type { ShotCreativeContract, ShotModuleContribution, ShotModulePlanEntry } from './shot-module-plan'
import type { JsonRecord } from '../../record-reading'

/** Which creative modules direct a shot, and what their latest composition gave. */
export interface ShotModulePlan {
  id: string
  shotId: string
  skillRunId?: string
  goal: string
  modules: ShotModulePlanEntry[]
  contributions: ShotModuleContribution[]
  composedContract?: ShotCreativeContract
  /** How often the plan was composed. */
  compositionVersion: number
  createdAt: string
  updatedAt: string
}

export type ShotModulePlanInput = Pick<ShotModulePlan, 'shotId' | 'skillRunId' | 'goal' | 'modules'>

export const SHOT_TAKE_VERDICTS = ['keep', 'fix_in_post', 'edit_one_layer', 'reroll', 'rewrite_reanchor'] as const
export type ShotTakeVerdict = (typeof SHOT_TAKE_VERDICTS)[number]

export const SHOT_TAKE_EVIDENCE_SOURCES = ['client_observed', 'user_reported'] as const
export type ShotTakeEvidenceSource = (typeof SHOT_TAKE_EVIDENCE_SOURCES)[number]

/** The review of one generated video of a shot; it never changes. */
export interface ShotTakeReview {
  id: string
  shotId: string
  taskId: string
  skillRunId?: string
  verdict: ShotTakeVerdict
  evidenceSource: ShotTakeEvidenceSource
  evidence: string
  scores: JsonRecord
  /** 0 to 100. */
  weightedScore: number
  /** The one field to change for the next attempt. */
  changedVariable?: string
  nextAction: string
  /** The take's end state is the shot's outgoing state. */
  acceptedForContinuity: boolean
  observedEndState?: string
  createdAt: string
}

export type ShotTakeReviewInput = Omit<ShotTakeReview, 'id' | 'weightedScore' | 'acceptedForContinuity' | 'createdAt'> & {
  acceptedForContinuity?: boolean
}
