import { readString } from '../record-reading'
import type { WorldSharedAssetRecord } from '../records/world'
import { REFERENCE_AUDIO_PROVIDER, type CharacterVoiceProfile } from './voice-profile'

/** The kind of the world's shared asset that holds an uploaded voice sample. */
export const CUSTOM_VOICE_ASSET_KIND = 'voice_profile'

type VoiceAsset = Pick<WorldSharedAssetRecord, 'id' | 'label' | 'blobHash' | 'generationSource' | 'revision'>

const EXTENSION = /\.[a-z0-9]+$/i

const MIME_TYPES = new Map([
  ['.mp3', 'audio/mpeg'],
  ['.wav', 'audio/wav'],
  ['.m4a', 'audio/mp4'],
  ['.aac', 'audio/aac'],
  ['.flac', 'audio/flac'],
  ['.ogg', 'audio/ogg'],
])

export function createUploadedCharacterVoiceProfile(asset: VoiceAsset): CharacterVoiceProfile {
  const sampleFileName = readString(asset.generationSource, 'fileName') ?? asset.label ?? `${asset.id}.mp3`
  const mimeType = readString(asset.generationSource, 'mimeType') ?? inferVoiceMimeType(sampleFileName)
  return {
    id: asset.id,
    name: asset.label?.trim() || voiceNameFromFileName(sampleFileName),
    source: 'uploaded',
    sampleBlobHash: asset.blobHash,
    sampleFileName,
    ...(mimeType && { mimeType }),
    provider: REFERENCE_AUDIO_PROVIDER,
    bindingSource: 'manual',
    revision: asset.revision,
  }
}

export function listUploadedCharacterVoiceProfiles(assets: readonly (VoiceAsset & { kind: string })[]): CharacterVoiceProfile[] {
  return assets.filter((asset) => asset.kind === CUSTOM_VOICE_ASSET_KIND).map(createUploadedCharacterVoiceProfile)
}

export function voiceNameFromFileName(fileName: string): string {
  return fileName.trim().replace(EXTENSION, '').trim() || 'Custom voice'
}

export function inferVoiceMimeType(fileName: string): string | undefined {
  return MIME_TYPES.get(EXTENSION.exec(fileName)?.[0].toLowerCase() ?? '')
}
