import type { AssistantSpendingLimits } from './assistant-journal'

/** What one request may spend, and how long it may take. Without `cloudCredits` there is no cap on credits. */
export interface AssistantBudget extends AssistantSpendingLimits {
  concurrentGenerations: number
  minutes: number
}

export const DEFAULT_ASSISTANT_BUDGET: Readonly<AssistantBudget> = {
  textCalls: 100,
  totalTokens: 2_000_000,
  mediaGenerations: 30,
  concurrentGenerations: 7,
  minutes: 60,
}

/** All are whole numbers, except the credits. */
export const ASSISTANT_BUDGET_RANGES = {
  textCalls: { min: 1, max: 200 },
  totalTokens: { min: 1000, max: 10_000_000 },
  mediaGenerations: { min: 0, max: 100 },
  concurrentGenerations: { min: 1, max: 7 },
  minutes: { min: 1, max: 60 },
  cloudCredits: { min: 0, max: 1_000_000 },
} as const satisfies Record<keyof AssistantBudget, { min: number; max: number }>

export const MAX_REPAIR_PASSES = 3

/** "follow" waits for the request's generations; "repair" also lets the model try again the selected shots that a provider failed. */
export interface AssistantGoal {
  mode: 'follow' | 'repair'
  maxRepairPasses: number
  preserveDialogue: boolean
}
