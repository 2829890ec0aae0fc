import { inferMimeType } from '../../media-types'
import { readString } from '../../record-reading'
import type { WorldSharedAssetRecord } from '../../records/world'
import { REFERENCE_AUDIO_PROVIDER, type CharacterVoiceProfile } from './voice-profile'

/** The kind of the world's shared asset that holds an uploaded voice sample. */
export const CUSTOM_VOICE_ASSET_KIND = 'voice_profile'

type VoiceAsset = Pick<WorldSharedAssetRecord, 'id' | 'label' | 'blobHash' | 'generationSource' | 'revision'>

const EXTENSION = /\.[a-z0-9]+$/i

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
  const mimeType = inferMimeType(EXTENSION.exec(fileName)?.[0].toLowerCase() ?? '')
  return mimeType?.startsWith('audio/') ? mimeType : undefined
}
