/*
 * Picks the credit price of a polish from the length of the prompt.
 */
import type { VideoPromptPolishPricing } from '#schema/generation/cloud-account'
import { resolveVideoPromptPolishLengthRange } from '#schema/prompts/video/video-prompt-polish'

/** Undefined for a text that the cloud names no price for. */
export function resolveVideoPromptPolishCredits(prompt: string, pricing: VideoPromptPolishPricing | null | undefined): number | undefined {
  if (!pricing) return undefined
  const { sourceCharacters: length } = resolveVideoPromptPolishLengthRange(prompt)
  // The maximum itself still has a price.
  if (length < 1 || length > pricing.maxCharacters) return undefined
  // With a threshold of 1000, a text of 1000 characters costs the normal price and one of 1001 the
  // long one.
  return length > pricing.longCharacterThreshold ? pricing.longCredits : pricing.credits
}
