import type { GeneratedScriptShot } from '#schema/production/generated-script'
import { getGeneratedScriptShotVisiblePrompt } from '#schema/prompts/writing/script-shot-prompt'
import { normalizeVideoPromptLayout } from '#schema/prompts/video/video-prompt-layout'

/** What the user or the text model wrote. A prompt that was only drafted from the shot's fields is not offered for editing. */
export function getSavedFinalPromptText(shot: GeneratedScriptShot): string {
  const { finalPrompt, finalPromptSource, finalPromptError } = shot
  if (finalPromptSource === 'optimized' || finalPromptSource === 'user') return getGeneratedScriptShotVisiblePrompt(shot)
  // An incomplete composition can be finished by hand.
  if (!finalPromptError?.includes('VIDEO_PROMPT_TIMELINE_INCOMPLETE')) return ''
  return normalizeVideoPromptLayout(finalPrompt || getGeneratedScriptShotVisiblePrompt(shot))
}

export function getVisiblePromptError(
  { id, finalPromptError }: GeneratedScriptShot,
  dismissedErrors: Readonly<Record<string, string>> | undefined,
): string | undefined {
  return finalPromptError && dismissedErrors?.[id] !== finalPromptError ? finalPromptError : undefined
}
