import type { GeneratedScriptShot } from '../../production/generated-script'
import { retimeVideoPrompt } from '../../prompts/timeline/retimed-prompt'

/**
 * What a shot's prompt is after its clip has got another length and nothing else. Whoever orders the clip sees its prompt: if that went out of
 * date, it would be worded anew and the clip bought once more.
 */
export function retimeShotPrompt(before: GeneratedScriptShot, after: GeneratedScriptShot): Partial<GeneratedScriptShot> {
  const { finalPrompt, finalPromptSource, finalPromptStatus } = before
  if (finalPromptStatus !== 'ready') return {}
  return {
    finalPrompt: finalPrompt && finalPromptSource !== 'user' ? retimeVideoPrompt(finalPrompt, before, after) : finalPrompt,
    ...{ finalPromptStatus, finalPromptWrittenFrom: undefined },
  }
}
