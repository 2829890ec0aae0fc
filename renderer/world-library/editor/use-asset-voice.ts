import { useRef } from 'react'
import { createUploadedCharacterVoiceProfile } from '#schema/production/voices/uploaded-voices'
import type { JsonRecord } from '#schema/record-reading'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { getStoredWorld } from '../../library/worlds/stored-worlds'
import { useUpdateCharacterMutation } from '../../library/worlds/world-asset-mutations'
import { useUploadCustomVoiceMutation } from '../../library/worlds/world-image-mutations'
import { logFailure } from '../use-failure-toast'
import type { EditedAsset } from './use-edited-asset'

/** The voice of a character that exists is saved as soon as it is chosen, one choice after the other. */
export function useAssetVoice({ worldId, asset, editAsset, setForm, updateSession }: EditedAsset) {
  const { t } = useI18n()
  const updateCharacter = useUpdateCharacterMutation(worldId)
  const upload = useUploadCustomVoiceMutation(worldId)
  const saves = useRef({ queue: Promise.resolve(), latest: 0 })
  const showVoice = (voiceProfile: JsonRecord) => setForm((form) => ({ ...form, voiceProfile }))

  async function saveVoice(characterId: string, voiceProfile: JsonRecord, isLatest: () => boolean) {
    try {
      const save = () => updateCharacter.mutateAsync({ characterId, patch: { voiceProfile } })
      const stored = await editAsset({ kind: 'character', id: characterId }, save)
      updateSession(({ savedForm }) => (savedForm ? { savedForm: { ...savedForm, voiceProfile: stored.voiceProfile } } : {}))
      if (!isLatest()) return
      showVoice(stored.voiceProfile)
      appToast.success(t('worlds.assetDialog.feedback.voiceSuccess'))
    } catch (error) {
      logFailure('autosave character voice', error)
      if (!isLatest()) return
      appToast.errorFrom(error, t('worlds.assetDialog.feedback.voiceFailed'))
      const world = await getStoredWorld(worldId).catch(() => null)
      const character = world?.characters.find(({ id }) => id === characterId)
      if (character && isLatest()) showVoice(character.voiceProfile)
    }
  }

  function changeAssetVoice(voiceProfile: JsonRecord) {
    showVoice(voiceProfile)
    if (asset?.kind !== 'character') return
    const number = ++saves.current.latest
    saves.current.queue = saves.current.queue.then(() => saveVoice(asset.id, voiceProfile, () => number === saves.current.latest))
  }

  return {
    changeAssetVoice,
    waitForVoice: () => saves.current.queue,
    uploading: upload.isPending,
    uploadCustomVoice: async () => {
      try {
        const voice = await upload.mutateAsync()
        if (voice) changeAssetVoice({ ...createUploadedCharacterVoiceProfile(voice) })
      } catch (error) {
        console.error('Failed to upload custom character voice.', error)
        appToast.errorFrom(error, t('worlds.voices.uploadFailed'))
      }
    },
  }
}
