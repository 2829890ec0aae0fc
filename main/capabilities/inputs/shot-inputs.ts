import { MAX_REQUESTED_VIDEO_DURATION_SECONDS } from '#schema/generation/video-models'
import { normalizeShotGenerationContract, VIDEO_ASPECT_RATIO_IDS } from '#schema/production/shots/shot-generation-contract'
import { SCRIPT_SPEECH_MODES } from '#schema/production/voices/speech-mode'
import { VIDEO_PROMPT_CONTEXT_TEXTS, type VideoPromptContext } from '#schema/prompts/video/video-prompt-context'
import type { JsonRecord } from '#schema/record-reading'
import { optionalBoolean, optionalOneOf, requireString } from '../../store'
import { optionalChoice, optionalList, optionalLocale, optionalRecord, optionalSecondsUpTo, optionalText } from './field-readers'

/** What the request for a video and the request for its prompt both tell about the shot. */
export function shotFields(input: JsonRecord) {
  return {
    locale: optionalLocale(input.locale),
    aspectRatio: optionalChoice(VIDEO_ASPECT_RATIO_IDS, input.aspectRatio, 'Video aspect ratio'),
    durationSeconds: optionalSecondsUpTo(input.durationSeconds, 'Video duration', MAX_REQUESTED_VIDEO_DURATION_SECONDS),
    generateAudio: optionalBoolean(input.generateAudio, 'Generate audio'),
    generationContract: normalizeShotGenerationContract(optionalRecord(input.generationContract, 'Shot generation contract')),
    promptContext: optionalVideoPromptContext(input.promptContext),
  }
}

function optionalVideoPromptContext(value: unknown): VideoPromptContext | undefined {
  const context = optionalRecord(value, 'Video prompt context')
  if (!context) return undefined
  return {
    ...Object.fromEntries(VIDEO_PROMPT_CONTEXT_TEXTS.map(([field, label]) => [field, optionalText(context[field], label)])),
    speechMode: optionalOneOf(
      SCRIPT_SPEECH_MODES,
      context.speechMode,
      'Speech mode must be dialogue, inner_narration, narration, offscreen_dialogue, or none.',
    ),
    expectedCharacterNames: optionalPromptContextStrings(context.expectedCharacterNames, 'Expected character names'),
    physicalConstraints: optionalPromptContextStrings(context.physicalConstraints, 'Physical constraints'),
  }
}

function optionalPromptContextStrings(value: unknown, label: string): string[] | undefined {
  const texts = optionalList(value, label, (entry, number) => requireString(entry, `${label} ${number}`).trim())
  return texts?.length ? texts : undefined
}
