import type { ScriptSpeechMode } from '../production/voices/speech-mode'
import { type JsonRecord, toList } from '../record-reading'
import { cleanPromptText } from './prompt-text'

/** What is known about a shot beside its prompt. An empty text counts as absent. */
export interface VideoPromptContext {
  storyTitle?: string
  genre?: string
  tone?: string
  storySetting?: string
  storyConstraints?: string
  visualDescription?: string
  shotSize?: string
  cameraAngle?: string
  composition?: string
  lightingMood?: string
  dialogueOrNarration?: string
  speechMode?: ScriptSpeechMode
  soundEffect?: string
  cameraMotion?: string
  emotionChange?: string
  stylePrompt?: string
  styleNegativePrompt?: string
  expectedCharacterNames?: string[]
  acceptanceCriteria?: string
  spatialBlocking?: string
  physicalConstraints?: string[]
}

/** The context as it is stored with what was generated from it: without anything empty. */
export function videoPromptContextToJson(context: VideoPromptContext | undefined): JsonRecord | undefined {
  const fields = Object.entries(context ?? {}).flatMap(([key, value]) => {
    const kept = Array.isArray(value) ? value.map(cleanPromptText).filter(Boolean) : cleanPromptText(value)
    return kept.length > 0 ? [[key, kept]] : []
  })
  return fields.length > 0 ? Object.fromEntries(fields) : undefined
}

/** The list's texts, each once. */
export function cleanPromptTexts(values: unknown): string[] {
  return [...new Set(toList(values).map(cleanPromptText))].filter((text) => text !== '')
}
