import type { CloudAssistantModel } from '#schema/records/assistant-engines'

export interface ModelLimits {
  maxOutputTokens?: number
  /** That the user has told. */
  contextWindow?: number
  /** Input tokens that a model is trusted with when nobody tells its window. */
  assumedInputTokens?: number
  pricing?: CloudAssistantModel
}

export interface StepBudget {
  outputReserve: number
  inputBudget: number
}

const DEFAULT_OUTPUT_RESERVE = 8192
const KEPT_FREE = 2048

export function stepBudget({ maxOutputTokens, contextWindow, assumedInputTokens = 0, pricing }: ModelLimits): StepBudget {
  if (contextWindow) {
    // The limit is set for whole scripts, and could be as large as a small window.
    const outputReserve = Math.min(maxOutputTokens ?? DEFAULT_OUTPUT_RESERVE, Math.floor(contextWindow / 4))
    return { outputReserve, inputBudget: contextWindow - outputReserve - KEPT_FREE }
  }
  const outputReserve = maxOutputTokens ?? DEFAULT_OUTPUT_RESERVE
  const window = pricing?.context_window ?? Math.max(65_536, outputReserve + 32_768)
  return { outputReserve, inputBudget: Math.max(1, window - outputReserve - KEPT_FREE, assumedInputTokens) }
}

/** The most that a step can cost. */
export function stepCredits(pricing: CloudAssistantModel | undefined, inputTokens: number, outputReserve: number): number {
  if (!pricing) return 0
  const isLong = inputTokens > (pricing.long_context_threshold ?? Infinity)
  const input = inputTokens * pricing.input_credits_per_million * (isLong ? (pricing.long_context_input_multiplier ?? 1) : 1)
  const output = outputReserve * pricing.output_credits_per_million * (isLong ? (pricing.long_context_output_multiplier ?? 1) : 1)
  return Math.ceil((input + output) / 1_000_000)
}
