import { TEXT_ORDERED_ELSEWHERE } from '#schema/canvas/generation-state/index'
import type { GeneratedScript, GeneratedScriptShot } from '#schema/production/generated-script'
import { shouldPreserveFinalPrompt } from '#schema/prompts/writing/final-prompt'
import { getGeneratedScriptShotVisiblePrompt } from '#schema/prompts/writing/script-shot-prompt'
import { toText } from '#schema/record-reading'

export type ScriptShotPromptDisplayStatus = 'ready' | 'failed' | 'stale' | 'pending' | 'draft'

/** A "generated" prompt is only a draft put together from the shot's fields, and never ready. */
export function isScriptShotPromptReady({ finalPrompt, finalPromptStatus, finalPromptSource }: GeneratedScriptShot): boolean {
  return finalPromptStatus === 'ready' && toText(finalPrompt) !== '' && (finalPromptSource === 'user' || finalPromptSource === 'optimized')
}

export const countReadyPrompts = (script: GeneratedScript): number => script.shots.filter(isScriptShotPromptReady).length

export const getUncomposedScriptShots = (script: GeneratedScript) => script.shots.filter((shot) => !isScriptShotPromptReady(shot))

/** The answer was lost or goes to another device, and may have been paid for: only the user orders such a prompt again, at its shot. */
export function isScriptShotPromptUnclear({ finalPromptError = '' }: GeneratedScriptShot): boolean {
  return finalPromptError.includes('[PROVIDER_SUBMISSION_UNKNOWN]') || finalPromptError === TEXT_ORDERED_ELSEWHERE
}

/** Before the first composition there was nothing to go back to, and the composed prompt would be gone. */
export function canUndoScriptShotPromptGeneration(shot: GeneratedScriptShot): boolean {
  return ['optimized', 'user'].includes(shot.finalPromptSource ?? '') && toText(shot.finalPromptPrevious?.finalPrompt) !== ''
}

export function resolveScriptShotPromptDisplayStatus(shot: GeneratedScriptShot): ScriptShotPromptDisplayStatus {
  if (isScriptShotPromptReady(shot)) return 'ready'
  if (toText(shot.finalPromptError)) return 'failed'
  if (shot.finalPromptStatus === 'stale' && shouldPreserveFinalPrompt(shot)) return 'stale'
  if (shot.finalPromptSource === 'generated') return 'pending'
  return getGeneratedScriptShotVisiblePrompt(shot).trim() ? 'draft' : 'pending'
}
