import { useState } from 'react'
import { assetFormFromCard, createWorldAssetActionRegistry } from '#interface-rules/world-assets/index'
import { useI18n } from '../../foundation/texts/i18n'
import type { MessageKey } from '../../foundation/texts/messages'
import { appToast } from '../../foundation/toasts'
import { useActivateWorldAssetImageVersionMutation } from '../../library/worlds/world-asset-mutations'
import { selectWorldAssetImage } from '../select-world-asset-image'
import { logFailure, useFailureToast } from '../use-failure-toast'
import { findCard } from './use-asset-saving'
import type { EditedAsset } from './use-edited-asset'

const FAILURE_TEXTS = {
  upload: 'worlds.assetDialog.feedback.uploadFailed',
  'reference-upload': 'common.errors.referenceUploadFailed',
  'reference-remove': 'common.errors.referenceUploadFailed',
  history: 'worlds.assetDialog.feedback.historyFailed',
} satisfies Record<string, MessageKey>

type ImageAction = keyof typeof FAILURE_TEXTS

/** Choosing an asset's picture, its reference picture or an earlier version. Each asset has one such action at a time. */
export function useImageActions(
  { worldId, session, asset, editAsset, setForm, updateSession }: EditedAsset,
  waitForVoice: () => Promise<void>,
) {
  const { t } = useI18n()
  const tellFailure = useFailureToast()
  const activation = useActivateWorldAssetImageVersionMutation()
  const [registry] = useState(createWorldAssetActionRegistry)
  const [pending, setPending] = useState<Readonly<Record<string, ImageAction>>>({})
  const key = `${session?.kind}:${session?.id ?? 'new'}`

  async function runAssetEditorAction(action: ImageAction, operation: () => Promise<void> | void) {
    if (!registry.tryAcquire(key)) return
    setPending((known) => ({ ...known, [key]: action }))
    try {
      await operation()
    } catch (error) {
      logFailure(`${action} asset`, error)
      tellFailure(error, FAILURE_TEXTS[action])
    } finally {
      registry.release(key)
      setPending(({ [key]: _ended, ...others }) => others)
    }
  }

  return {
    pendingAction: pending[key],
    uploadAssetImage: () =>
      void runAssetEditorAction('upload', async () => {
        const pendingImage = await selectWorldAssetImage()
        if (pendingImage) updateSession({ pendingImage })
      }),
    uploadAssetGenerationReference: () =>
      void runAssetEditorAction('reference-upload', async () => {
        const pendingReference = await selectWorldAssetImage()
        if (pendingReference) updateSession({ pendingReference, referenceRemoved: false })
      }),
    removeAssetGenerationReference: () =>
      void runAssetEditorAction('reference-remove', () => updateSession({ pendingReference: undefined, referenceRemoved: true })),
    activateImageVersion: (version: { id: string }) =>
      void runAssetEditorAction('history', async () => {
        if (!asset) return
        const { kind, id: entityId } = asset
        await waitForVoice()
        const activate = () => activation.mutateAsync({ worldId, entityKind: kind, entityId, versionId: version.id })
        const { world } = await editAsset(asset, activate)
        const activated = findCard(world, { kind, entityId })
        if (!activated) throw new Error(`Activated World ${kind} ${entityId} was not found.`)
        const savedForm = assetFormFromCard(activated)
        setForm(savedForm)
        updateSession({ savedForm })
        appToast.success(t('worlds.assetDialog.feedback.historySuccess'))
      }),
  }
}
