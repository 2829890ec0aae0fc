import manifest from './voice-manifest.json'

export type VoiceGender = 'male' | 'female'

export type VoiceTag =
  | ('child' | 'young' | 'mature' | 'elderly')
  | ('chinese' | 'western')
  | ('lead' | 'gentle' | 'authoritative' | 'calm' | 'monster' | 'villain')

export interface CatalogueVoice {
  id: string
  name: string
  gender: VoiceGender
  /** Relative to the folder of default voices. */
  relativePath: string
  sampleBlobHash: string
  mimeType: string
  /** Three words on the voice's tone. */
  description: string
  /** What the recording says. */
  previewText: string
  tags: readonly VoiceTag[]
}

/**
 * The voices that ship with the program. Their order is that of the voice picker within each language, and automatic choice depends on it.
 * The manifest and the recordings are made by scripts/make-default-voices.mjs.
 */
export const DEFAULT_VOICE_CATALOG: readonly CatalogueVoice[] = (
  manifest.profiles as Omit<CatalogueVoice, 'relativePath' | 'mimeType'>[]
).map((voice) => ({ ...voice, relativePath: `samples/${voice.gender}/${voice.name}.mp3`, mimeType: 'audio/mpeg' }))

const VOICES_BY_ID = new Map(DEFAULT_VOICE_CATALOG.map((voice) => [voice.id, voice]))

export function isTeenageVoice({ name }: CatalogueVoice): boolean {
  return /^少[女年]/u.test(name)
}

export function findCatalogueVoice(id: string | undefined): CatalogueVoice | undefined {
  return VOICES_BY_ID.get(id ?? '')
}

export function sampleFileNameOf(voice: CatalogueVoice): string {
  return voice.relativePath.slice(voice.relativePath.lastIndexOf('/') + 1)
}
