import { toGeneratedScriptVideoPromptContext } from '../generation-inputs/index'
import type { VideoGenerationData } from '../node-data'
import { type GeneratedScript, type GeneratedScriptShot, mapShotTexts } from '../../production/generated-script'
import { setFields } from '../../production/set-fields'
import { resolveScriptSpeechMode } from '../../production/voices/speech-mode'
import { normalizeForMatch } from '../../prompts/mentions/asset-name-search'
import type { VideoPromptContext } from '../../prompts/video/video-prompt-context'
import { shouldPreserveFinalPrompt } from '../../prompts/writing/final-prompt'
import { getGeneratedScriptShotVisiblePrompt } from '../../prompts/writing/script-shot-prompt'
import { toText } from '../../record-reading'

/** What the clip of a storyboard's shot is told besides its prompt. */
export function createShotVideoPromptContext(script: GeneratedScript, shot: GeneratedScriptShot): VideoPromptContext {
  const context = toGeneratedScriptVideoPromptContext(script, shot)
  const speech = { dialogueOrNarration: context.dialogueOrNarration, speechMode: resolveScriptSpeechMode(shot) }
  if (!shouldPreserveFinalPrompt(shot)) {
    // Each cut of a unit has its own framing and camera.
    const ofCuts = shot.timelineSegments?.length ? { shotSize: undefined, cameraMotion: undefined } : {}
    return setFields({ ...context, ...speech, ...ofCuts })
  }
  // A final prompt tells of framing, light and sound itself.
  const prompt = getGeneratedScriptShotVisiblePrompt(shot)
  const line = toText(speech.dialogueOrNarration)
  const spoken = line && prompt.includes(line) ? speech : { speechMode: undefined }
  return setFields({ ...context, ...mapShotTexts(() => undefined), visualDescription: prompt || undefined, ...spoken })
}

/** Whether a video's prompt context still describes its prompt. */
export function isCurrentVideoPromptContext({ prompt, promptSource, promptContext, sourceScriptPrompt }: VideoGenerationData): boolean {
  if (promptSource === 'user' || !promptContext) return false
  const agrees = (text: unknown) => ['', normalizeForMatch(toText(prompt))].includes(normalizeForMatch(toText(text)))
  return agrees(sourceScriptPrompt) && agrees(promptContext.visualDescription)
}
