import type { GeneratedScriptMentionRef, GeneratedScriptShot } from '../../production/generated-script'
import { cleanPromptText } from '../prompt-text'

/** Which final prompts and which mentions of a script's shots are in force. */

/** Somebody wrote the final prompt or had it optimised: composing it anew from the shot's fields would lose that. */
export function shouldPreserveFinalPrompt({ finalPrompt, finalPromptSource, finalPromptMentionRefs }: GeneratedScriptShot): boolean {
  const authored = finalPromptSource ? finalPromptSource !== 'generated' : Boolean(finalPromptMentionRefs?.length)
  return authored && cleanPromptText(finalPrompt) !== ''
}

/** A stale prompt is still shown, but what it mentions no longer counts. */
function shouldPreserveFinalPromptMentions(shot: GeneratedScriptShot): boolean {
  return shouldPreserveFinalPrompt(shot) && shot.finalPromptStatus !== 'stale'
}

/** The user chose what the final prompt mentions; choosing nothing is a choice too. */
export function hasExplicitUserFinalPromptReferenceSelection(shot: GeneratedScriptShot): boolean {
  const { finalPromptSource, finalPromptMentionRefs } = shot
  return Boolean(finalPromptMentionRefs) && finalPromptSource !== 'optimized' && shouldPreserveFinalPromptMentions(shot)
}

/** What the shot's prompt mentions, each thing once. */
export function getGeneratedScriptShotMentionRefs(shot: GeneratedScriptShot): GeneratedScriptMentionRef[] {
  const { mentionRefs = [], finalPromptMentionRefs = [] } = shot
  const refs = hasExplicitUserFinalPromptReferenceSelection(shot)
    ? finalPromptMentionRefs
    : [...mentionRefs, ...(shouldPreserveFinalPromptMentions(shot) ? finalPromptMentionRefs : [])]
  const byKey = new Map<string, GeneratedScriptMentionRef>()
  for (const ref of refs) {
    const key = [ref.source, ref.scriptAssetId, ref.worldId, ref.entityId, ref.windowId, ref.id].map((part) => part ?? '').join(':')
    if (!byKey.has(key)) byKey.set(key, ref)
  }
  return [...byKey.values()]
}
