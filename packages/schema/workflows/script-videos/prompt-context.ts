import { toGeneratedScriptVideoPromptContext } from '../../canvas/generation-inputs/index'
import type { VideoGenerationData } from '../../canvas/node-data'
import { normalizeForMatch } from '../../canvas/scene-location'
import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import { setFields } from '../../production/set-fields'
import type { ShotRecord } from '../../production/shot'
import { normalizeShotSizeValue } from '../../production/shot-size'
import { inferScriptSpeechMode, resolveScriptSpeechMode } from '../../production/speech-mode'
import { shouldPreserveFinalPrompt } from '../../prompts/final-prompt'
import { getGeneratedScriptShotVisiblePrompt } from '../../prompts/script-shot-prompt'
import type { VideoPromptContext } from '../../prompts/video-prompt-context'
import { toText } from '../../record-reading'
import { readCameraFields } from './production-shots'

/** A script shot's own words where its production shot agrees with them, and the production shot's where it was changed. */
export function createCanonicalScriptVideoPromptContext(
  script: GeneratedScript,
  shot: GeneratedScriptShot,
  canonicalShot: Pick<ShotRecord, 'prompt' | 'dialogue' | 'emotion' | 'camera'>,
): VideoPromptContext {
  const { visualDescription, shotSize, lightingMood, soundEffect, cameraMotion, emotionChange, dialogueOrNarration, ...story } =
    toGeneratedScriptVideoPromptContext(script, shot)
  const prompt = toText(canonicalShot.prompt)
  const hasSamePrompt = prompt === getGeneratedScriptShotVisiblePrompt(shot)
  const ownDialogue = toText(dialogueOrNarration)
  const ownSpeech = { dialogueOrNarration, speechMode: resolveScriptSpeechMode(shot) }

  // A final prompt tells of framing, light and sound itself.
  if (hasSamePrompt && shouldPreserveFinalPrompt(shot)) {
    const speech = ownDialogue && prompt.includes(ownDialogue) ? ownSpeech : { speechMode: undefined }
    return setFields({ ...story, visualDescription: prompt || undefined, ...speech })
  }
  const camera = readCameraFields(canonicalShot.camera)
  const dialogue = toText(canonicalShot.dialogue)
  const choose = (own: string | undefined, canonical: string, comparable = toText(own)) =>
    canonical === comparable ? own : canonical || undefined
  return setFields({
    ...story,
    visualDescription: hasSamePrompt ? visualDescription : prompt || undefined,
    shotSize: choose(shotSize, camera.shotSize, normalizeShotSizeValue(toText(shotSize))),
    lightingMood: choose(lightingMood, camera.lightingMood),
    soundEffect: choose(soundEffect, camera.soundEffect),
    cameraMotion: choose(cameraMotion, camera.cameraMotion),
    emotionChange: choose(emotionChange, toText(canonicalShot.emotion)),
    ...(dialogue === ownDialogue ? ownSpeech : { dialogueOrNarration: dialogue || undefined, speechMode: inferScriptSpeechMode(dialogue) }),
  })
}

/** Whether a video's prompt context still describes its prompt. */
export function isCurrentVideoPromptContext({ prompt, promptSource, promptContext, sourceScriptPrompt }: VideoGenerationData): boolean {
  if (promptSource === 'user' || !promptContext) return false
  const agrees = (text: unknown) => ['', normalizeForMatch(toText(prompt))].includes(normalizeForMatch(toText(text)))
  return agrees(sourceScriptPrompt) && agrees(promptContext.visualDescription)
}
