import { SHOT_TEXTS, type ShotTexts } from '../../production/generated-script'
import type { ScriptSpeechMode } from '../../production/voices/speech-mode'
import { type JsonRecord, toList } from '../../record-reading'
import { cleanPromptText, normalizeMultiline } from '../prompt-text'

/** What is known about a shot beside its prompt. An empty text counts as absent. */
export interface VideoPromptContext extends ShotTexts, StoryTexts {
  speechMode?: ScriptSpeechMode
  expectedCharacterNames?: string[]
  physicalConstraints?: string[]
}

type StoryTexts = { [Field in keyof typeof STORY_TEXTS]?: string }

const STORY_TEXTS = {
  storyTitle: 'Story title',
  genre: 'Story genre',
  tone: 'Story tone',
  storySetting: 'Story setting',
  storyConstraints: 'Story constraints',
  cameraAngle: 'Camera angle',
  composition: 'Composition',
  stylePrompt: 'Style prompt',
  styleNegativePrompt: 'Style negative prompt',
  acceptanceCriteria: 'Acceptance criteria',
  spatialBlocking: 'Spatial blocking',
  unsentReferences: 'Unsent references',
}

/** The texts of a context, with their names in messages. */
export const VIDEO_PROMPT_CONTEXT_TEXTS: readonly (readonly [field: keyof ShotTexts | keyof StoryTexts, label: string])[] = [
  ...(Object.entries(STORY_TEXTS) as [keyof StoryTexts, string][]),
  ...Object.entries(SHOT_TEXTS).map(([field, { label }]) => [field as keyof ShotTexts, label] as const),
]

/** The context as it is stored with what was generated from it: without anything empty. Each line of a dialogue has its own speaker. */
export function videoPromptContextToJson(context: VideoPromptContext | undefined): JsonRecord | undefined {
  const fields = Object.entries(context ?? {}).flatMap(([key, value]) => {
    const clean = key === 'dialogueOrNarration' ? normalizeMultiline : cleanPromptText
    const kept = Array.isArray(value) ? value.map(clean).filter(Boolean) : clean(value)
    return kept.length > 0 ? [[key, kept]] : []
  })
  return fields.length > 0 ? Object.fromEntries(fields) : undefined
}

/** The list's texts, each once. */
export function cleanPromptTexts(values: unknown): string[] {
  return [...new Set(toList(values).map(cleanPromptText))].filter((text) => text !== '')
}
