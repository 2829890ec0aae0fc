import { isBlobHash } from '../../blob-hash'
import { isOneOf, readBoolean, readEnum, readString, toRecord } from '../../record-reading'
import { findCatalogueVoice, sampleFileNameOf, type CatalogueVoice, type VoiceGender } from './voice-catalogue'

/** Automatic profiles of another version are chosen again. */
export const DEFAULT_VOICE_MATCH_RULE_VERSION = 'builtin-voice-v8'

/** The family of video providers that take a voice sample as reference audio. */
export const REFERENCE_AUDIO_PROVIDER = 'seedance_reference'

const VOICE_SOURCES = ['builtin', 'custom', 'uploaded'] as const
const BINDING_SOURCES = ['automatic', 'manual'] as const
/** The later two are older forms. */
const SAMPLE_KEYS = ['sampleBlobHash', 'voiceSampleBlobHash', 'blobHash'] as const

/** How somebody sounds who was given a recording that others have, each of them otherwise. */
export const VOICE_SHADES = ['higher', 'lower', 'hoarser', 'nasal'] as const

export type VoiceShade = (typeof VOICE_SHADES)[number]
export type VoiceBindingSource = (typeof BINDING_SOURCES)[number]

/** A character's binding to the recording that video generation takes as the character's voice. */
export interface CharacterVoiceProfile {
  /** The catalogue voice's id, or the shared asset's of an uploaded voice. */
  id?: string
  name: string
  gender?: VoiceGender
  /** "custom" is an older form that is read but never written. */
  source: (typeof VOICE_SOURCES)[number]
  sampleBlobHash: string
  sampleFileName?: string
  mimeType?: string
  provider?: string
  /** Anything but "automatic" is the user's own choice and is never replaced. */
  bindingSource?: VoiceBindingSource
  matchRuleVersion?: string
  /** Nothing for the first who was given the recording, and for whoever chose it. */
  shade?: VoiceShade
  /** Whether it was given to somebody who asked for another than the one that fits best. */
  isAsked?: boolean
  revision?: number
}

export const isChosenByUser = ({ bindingSource }: CharacterVoiceProfile): boolean => bindingSource !== 'automatic'

/** What a character keeps when automatic choice found no voice; it reads as no profile. */
export interface UnresolvedVoiceProfile {
  bindingSource: 'automatic'
  matchRuleVersion: string
  status: 'unresolved'
}

/** Everything that a voice profile names as its recording. */
export function voiceSampleBlobHashes(voiceProfile: unknown): string[] {
  const profile = toRecord(voiceProfile)
  return SAMPLE_KEYS.map((key) => profile[key]).filter(isBlobHash)
}

export function readCharacterVoiceProfile(value: unknown): CharacterVoiceProfile | null {
  const sampleBlobHash = readString(value, ...SAMPLE_KEYS)
  if (sampleBlobHash === undefined) return null

  const id = readString(value, 'id')
  const named = findCatalogueVoice(id)
  const source = readEnum(value, VOICE_SOURCES, 'source') ?? (named ? 'builtin' : 'uploaded')
  const gender = readString(value, 'gender') ?? named?.gender
  // A built-in voice goes by the catalogue's present name, whatever was stored.
  const builtin = source === 'builtin' ? named : undefined
  const sampleFileName = builtin ? sampleFileNameOf(builtin) : readString(value, 'sampleFileName')
  const mimeType = readString(value, 'mimeType')
  const provider = readString(value, 'provider')
  const bindingSource = readEnum(value, BINDING_SOURCES, 'bindingSource')
  const matchRuleVersion = readString(value, 'matchRuleVersion')
  const shade = readEnum(value, VOICE_SHADES, 'shade')
  const { revision } = toRecord(value)

  return {
    ...(id && { id }),
    name: builtin?.name ?? readString(value, 'name') ?? sampleFileName ?? 'Voice',
    ...(isOneOf(['male', 'female'], gender) && { gender }),
    source,
    sampleBlobHash,
    ...(sampleFileName && { sampleFileName }),
    ...(mimeType && { mimeType }),
    ...(provider && { provider }),
    ...(bindingSource && { bindingSource }),
    ...(matchRuleVersion && { matchRuleVersion }),
    ...(shade && { shade }),
    ...(readBoolean(value, 'isAsked') && { isAsked: true }),
    ...(typeof revision === 'number' && Number.isFinite(revision) && { revision }),
  }
}

export function createCharacterVoiceProfile(voice: CatalogueVoice, bindingSource: VoiceBindingSource = 'manual'): CharacterVoiceProfile {
  return {
    id: voice.id,
    name: voice.name,
    gender: voice.gender,
    source: 'builtin',
    sampleBlobHash: voice.sampleBlobHash,
    sampleFileName: sampleFileNameOf(voice),
    mimeType: voice.mimeType,
    provider: REFERENCE_AUDIO_PROVIDER,
    bindingSource,
    ...(bindingSource === 'automatic' && { matchRuleVersion: DEFAULT_VOICE_MATCH_RULE_VERSION }),
    revision: 1,
  }
}
