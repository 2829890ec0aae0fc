import { isOneOf, isRecord, readPresent, toList } from '../../record-reading'

export const VOICE_AGE_GROUPS = ['child', 'young', 'mature', 'elderly', 'unknown'] as const
export const VOICE_LANGUAGES = ['zh', 'en', 'other', 'unknown'] as const
export const VOICE_TRAITS = ['lead', 'gentle', 'authoritative', 'calm', 'monster', 'villain'] as const

export type VoiceAgeGroup = (typeof VOICE_AGE_GROUPS)[number]
export type VoiceTrait = (typeof VOICE_TRAITS)[number]

/** How a character should sound, as a story's reader would say it. It lives in the character's dna. */
export interface VoiceDirection {
  ageGroup: VoiceAgeGroup
  language: (typeof VOICE_LANGUAGES)[number]
  traits: VoiceTrait[]
}

export function readCharacterVoiceDirection(value: unknown): VoiceDirection | undefined {
  if (!isRecord(value)) return undefined
  const ageGroup = readPresent(value, 'ageGroup', 'age_group')
  const { language } = value
  if (!isOneOf(VOICE_AGE_GROUPS, ageGroup) || !isOneOf(VOICE_LANGUAGES, language)) return undefined
  const traits = toList(value.traits).filter((trait) => isOneOf(VOICE_TRAITS, trait))
  return { ageGroup, language, traits: [...new Set(traits)] }
}

/**
 * The dna of a character that is not stored yet, for choosing its voice. The order of the keys counts: the choice
 * between equally fitting voices depends on it.
 */
export function createCharacterVoiceMatchDna(
  description?: string | null,
  visualDescription?: string | null,
  imagePrompt?: string | null,
  voiceDirection?: VoiceDirection | null,
): Record<string, unknown> {
  return {
    ...(description && { profile: description }),
    ...(visualDescription && { visualDescription }),
    ...(imagePrompt && { imagePrompt }),
    ...(voiceDirection && { voiceDirection }),
  }
}
