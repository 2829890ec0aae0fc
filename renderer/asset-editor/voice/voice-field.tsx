import { useDeferredValue, useMemo } from 'react'
import { createCharacterVoiceMatchDna } from '#schema/production/voices/voice-direction'
import { composeWorldAssetImagePrompt } from '#schema/prompts/world-asset-image-prompt'
import { useI18n } from '../../foundation/texts/i18n'
import type { AssetEditor } from '../use-asset-editor'
import { CharacterVoiceSelector } from './character-voice-selector'

export function VoiceField({ editor }: { editor: AssetEditor }) {
  const { locale } = useI18n()
  const { worldId, name, form, characterGender: gender } = editor
  // The voice that would fit may lag behind the typing.
  const described = useDeferredValue(form)
  const defaultMatch = useMemo(() => {
    const description = described.description.trim()
    const visualDescription = described.visualDescription.trim()
    const prompt = composeWorldAssetImagePrompt({
      kind: 'character',
      name,
      description,
      visualDescription,
      explicitPrompt: described.imagePrompt.trim(),
      locale,
    })
    return { worldId, name, gender, dna: createCharacterVoiceMatchDna(description, visualDescription, prompt) }
  }, [worldId, name, gender, described, locale])
  return (
    <CharacterVoiceSelector
      value={form.voiceProfile}
      defaultMatch={defaultMatch}
      customVoices={editor.customVoiceProfiles}
      customVoiceUploadLoading={editor.customVoiceUploadLoading}
      disabled={editor.isSubmitting}
      onUploadCustomVoice={editor.onUploadCustomVoice}
      onChange={editor.onVoiceProfileChange ?? ((voiceProfile) => editor.onFormChange({ ...form, voiceProfile }))}
    />
  )
}
