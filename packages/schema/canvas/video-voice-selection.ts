import { isOneOf, type JsonRecord } from '../record-reading'

const VOICE_MODES = ['voice_reference', 'model_native'] as const

export interface VideoVoiceSelection {
  /** Voices come from the characters' voice references, or the model invents them. */
  voiceMode: (typeof VOICE_MODES)[number]
  voiceModeSelectionSource: 'default' | 'manual'
}

export function normalizeVideoVoiceSelection({ voiceMode, voiceModeSelectionSource }: JsonRecord): VideoVoiceSelection {
  const mode = isOneOf(VOICE_MODES, voiceMode) ? voiceMode : 'voice_reference'
  const sources = ['default', 'manual'] as const
  // Nobody gets the model's own voices by default.
  const source = mode === 'model_native' ? 'manual' : 'default'
  return {
    voiceMode: mode,
    voiceModeSelectionSource: isOneOf(sources, voiceModeSelectionSource) ? voiceModeSelectionSource : source,
  }
}
