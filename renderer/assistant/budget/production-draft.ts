/*
 * Describes the limits and the follow-up choice of a request while it is still being drafted,
 * checks the limits and turns the choice into a goal. The two halves are judged apart: validity
 * looks at the limits alone, and the goal ignores them.
 */
import {
  ASSISTANT_BUDGET_RANGES,
  type AssistantBudget,
  type AssistantGoal,
  DEFAULT_ASSISTANT_BUDGET,
} from '#schema/records/assistant-budget'

export const FOLLOW_UP_MODES = ['none', 'follow', 'repair'] as const

export interface ProductionDraft {
  limits: AssistantBudget
  mode: (typeof FOLLOW_UP_MODES)[number]
  repairs: number
}

export const DEFAULT_PRODUCTION_DRAFT: ProductionDraft = { limits: DEFAULT_ASSISTANT_BUDGET, mode: 'none', repairs: 1 }

/** The whole numbers of a budget. */
export const LIMIT_FIELDS = ['mediaGenerations', 'concurrentGenerations', 'textCalls', 'minutes', 'totalTokens'] as const

export function isValidLimit(limits: AssistantBudget, field: keyof AssistantBudget): boolean {
  const value = limits[field]
  const { min, max } = ASSISTANT_BUDGET_RANGES[field]
  // An undefined limit passes, and both ends of the range are allowed. Only cloudCredits may have
  // a fraction: 12.5 can pass there, while 2.5 minutes fails.
  return value === undefined || (value >= min && value <= max && (field === 'cloudCredits' || Number.isSafeInteger(value)))
}

export const validProductionDraft = ({ limits }: ProductionDraft) =>
  isValidLimit(limits, 'cloudCredits') && LIMIT_FIELDS.every((field) => isValidLimit(limits, field))

export function goalOf({ mode, repairs }: ProductionDraft): AssistantGoal | undefined {
  // The draft keeps its repair count in any mode, but it counts only for 'repair': mode 'follow'
  // with repairs 1 gives maxRepairPasses 0.
  return mode === 'none' ? undefined : { mode, maxRepairPasses: mode === 'repair' ? repairs : 0, preserveDialogue: true }
}
