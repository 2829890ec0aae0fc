/*
 * Connects the voice selector to the asset editor. A chosen voice goes to the host's own handler
 * if it gave one; otherwise it replaces `voiceProfile` in a copy of the form, and the other fields
 * stay as they are.
 */
import { useDeferredValue } from 'react'
import type { AssetEditor } from '../use-asset-editor'
import { CharacterVoiceSelector } from './character-voice-selector'

export function VoiceField({ editor }: { editor: AssetEditor }) {
  const { form } = editor
  return (
    <CharacterVoiceSelector
      value={form.voiceProfile}
      // The voice that would fit may lag behind the typing.
      readDefault={useDeferredValue(editor.readDefaultVoice)}
      customVoices={editor.customVoiceProfiles}
      customVoiceUploadLoading={editor.customVoiceUploadLoading}
      disabled={editor.isSubmitting}
      onUploadCustomVoice={editor.onUploadCustomVoice}
      onChange={editor.onVoiceProfileChange ?? ((voiceProfile) => editor.onFormChange({ ...form, voiceProfile }))}
    />
  )
}
