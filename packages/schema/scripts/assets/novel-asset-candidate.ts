import type { VoiceDirection } from '../../production/voices/voice-direction'
import type { CharacterSubjectForm } from '../../records/character-subject-form'

export const NOVEL_ASSET_KINDS = ['character_sheet', 'scene_ref', 'prop_ref'] as const
export type NovelAssetKind = (typeof NOVEL_ASSET_KINDS)[number]

/** An entity of the world that the story was read against. The model names it; nobody has checked that it exists. */
export interface ExistingWorldMatch {
  kind: 'character' | 'scene' | 'prop'
  entityId: string
  name: string
  reason: string
}

/** A character, scene or prop that a language model found in a story. */
export interface NovelAssetCandidate {
  id: string
  kind: NovelAssetKind
  name: string
  subjectForm?: CharacterSubjectForm
  species?: string
  gender?: 'male' | 'female'
  voiceDirection?: VoiceDirection
  aliases: string[]
  /** The person whose visual form this character is. */
  persona?: string
  /** The passage of the story that shows it. */
  evidence: string
  summary: string
  visualDescription: string
  clothing?: string
  storyRole: string
  keyElements: string[]
  /** From 1 to 10. */
  priority: number
  /** From 0 to 1. */
  confidence: number
  imagePrompt: string
  existingWorldMatch?: ExistingWorldMatch
}
