import { isRecord, type JsonRecord, readBoolean, readEnum, readRecord, readString } from '../../record-reading'

export const SHOT_MUSIC_MODES = ['none', 'native', 'global_post'] as const
export type ShotMusicMode = (typeof SHOT_MUSIC_MODES)[number]

export const SHOT_TRANSITION_TYPES = ['none', 'cut', 'match_cut', 'dissolve', 'whip_pan', 'fade'] as const
export type ShotTransitionType = (typeof SHOT_TRANSITION_TYPES)[number]

export const SHOT_GENERATION_DEPENDENCY_MODES = ['independent', 'shared_anchor', 'sequential'] as const
export type ShotGenerationDependencyMode = (typeof SHOT_GENERATION_DEPENDENCY_MODES)[number]

export const VIDEO_ASPECT_RATIO_IDS = ['21:9', '16:9', '4:3', '1:1', '3:4', '9:16'] as const
export type VideoAspectRatioId = (typeof VIDEO_ASPECT_RATIO_IDS)[number]

/** Which sounds the video generator makes in the clip itself. */
export interface ShotAudioPolicy {
  speech: boolean
  ambience: boolean
  foley: boolean
  music: ShotMusicMode
}

export interface ShotTransitionBoundary {
  type: ShotTransitionType
  motif?: string
  /** The label of a continuity anchor among the world's shared assets. */
  anchorId?: string
}

/** What one generated clip must honour at its two edges and in its sound. */
export interface ShotGenerationContract {
  audio: ShotAudioPolicy
  continuity: { incomingState: string; outgoingState: string }
  transition: { incoming: ShotTransitionBoundary; outgoing: ShotTransitionBoundary }
  dependency: ShotGenerationDependencyMode
}

export interface ShotGenerationContractDefaults {
  hasSpeech?: boolean
  music?: ShotMusicMode
}

const CONTRACT_KEYS = ['audio', 'audio_policy', 'continuity', 'transition', 'dependency', 'dependencyMode', 'dependency_mode']

export function createDefaultShotGenerationContract(defaults: ShotGenerationContractDefaults = {}): ShotGenerationContract {
  return {
    audio: { speech: defaults.hasSpeech ?? true, ambience: true, foley: true, music: defaults.music ?? 'none' },
    continuity: { incomingState: '', outgoingState: '' },
    transition: { incoming: { type: 'cut' }, outgoing: { type: 'cut' } },
    dependency: 'independent',
  }
}

/** A complete contract, or nothing for a value that is none, such as the stored `{}` of a shot without a contract. */
export function normalizeShotGenerationContract(
  value: unknown,
  defaults: ShotGenerationContractDefaults = {},
): ShotGenerationContract | undefined {
  if (!isRecord(value) || !hasContractField(value)) return undefined
  const fallback = createDefaultShotGenerationContract(defaults)
  const continuity = readRecord(value, 'continuity')
  const transition = readRecord(value, 'transition')
  return {
    audio: normalizeAudioPolicy(readRecord(value, 'audio', 'audio_policy'), fallback.audio, defaults.hasSpeech),
    continuity: {
      incomingState: readString(continuity, 'incomingState', 'incoming_state', 'continuityIn', 'continuity_in') ?? '',
      outgoingState: readString(continuity, 'outgoingState', 'outgoing_state', 'continuityOut', 'continuity_out') ?? '',
    },
    transition: {
      incoming: normalizeContractBoundary(readRecord(transition, 'incoming', 'transition_in'), fallback.transition.incoming),
      outgoing: normalizeContractBoundary(readRecord(transition, 'outgoing', 'transition_out'), fallback.transition.outgoing),
    },
    dependency: readEnum(value, SHOT_GENERATION_DEPENDENCY_MODES, 'dependency', 'dependencyMode', 'dependency_mode') ?? fallback.dependency,
  }
}

/** The same, and the default one where there is none. */
export function resolveShotGenerationContract(value: unknown, defaults: ShotGenerationContractDefaults = {}): ShotGenerationContract {
  return normalizeShotGenerationContract(value, defaults) ?? createDefaultShotGenerationContract(defaults)
}

function hasContractField(value: JsonRecord): boolean {
  return CONTRACT_KEYS.some((key) => Object.hasOwn(value, key))
}

function normalizeAudioPolicy(value: JsonRecord | undefined, fallback: ShotAudioPolicy, hasSpeech: boolean | undefined): ShotAudioPolicy {
  return {
    speech: readBoolean(value, 'speech') ?? hasSpeech ?? fallback.speech,
    ambience: readBoolean(value, 'ambience') ?? fallback.ambience,
    foley: readBoolean(value, 'foley') ?? fallback.foley,
    music: readEnum(value, SHOT_MUSIC_MODES, 'music') ?? fallback.music,
  }
}

/** A boundary that is missing takes the fallback's type alone. */
function normalizeContractBoundary(value: JsonRecord | undefined, fallback: ShotTransitionBoundary): ShotTransitionBoundary {
  return transitionBoundaryToJson({
    type: readEnum(value, SHOT_TRANSITION_TYPES, 'type') ?? fallback.type,
    motif: readString(value, 'motif'),
    anchorId: readString(value, 'anchorId', 'anchor_id'),
  })
}

/** The stored form: a fresh object with these keys alone, always in this order. */
export function shotGenerationContractToJson({ audio, continuity, transition, dependency }: ShotGenerationContract): JsonRecord {
  return {
    audio: { speech: audio.speech, ambience: audio.ambience, foley: audio.foley, music: audio.music },
    continuity: { incomingState: continuity.incomingState, outgoingState: continuity.outgoingState },
    transition: {
      incoming: transitionBoundaryToJson(transition.incoming),
      outgoing: transitionBoundaryToJson(transition.outgoing),
    },
    dependency,
  }
}

/** Whether a video generation carries speech and voice references. */
export function isShotNativeSpeechEnabled(
  generateAudio: boolean | undefined,
  contract: ShotGenerationContract | null | undefined,
): boolean {
  return generateAudio === true && contract?.audio.speech !== false
}

/** An empty motif or anchor id is left out. */
export function transitionBoundaryToJson({ type, motif, anchorId }: ShotTransitionBoundary): ShotTransitionBoundary {
  return { type, ...(motif && { motif }), ...(anchorId && { anchorId }) }
}
