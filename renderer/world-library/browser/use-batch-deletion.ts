import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import type { AssetCard } from '#interface-rules/world-assets/index'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { inspectStoredWorldAssetReferences } from '../../library/worlds/stored-worlds'
import { useUpdateDraftAssetMutation } from '../../library/worlds/world-asset-mutations'
import { logFailure } from '../use-failure-toast'
import { useSingleRun } from '../use-single-run'
import { type AssetDeletion, toSelections } from './use-asset-deletion'
import type { AssetSelection } from './use-asset-selection'

const NO_REFERENCES = { projectCount: 0, referenceCount: 0, referencedAssetCount: 0 }

export type BatchDeletion = ReturnType<typeof useBatchDeletion>

/** One asset goes at once. Before several go, the user sees how many canvases would lose them. */
export function useBatchDeletion(selection: AssetSelection, deletion: AssetDeletion) {
  const { t } = useI18n()
  const [open, setOpen] = useState(false)
  const batch = useSingleRun()
  const draftUpdate = useUpdateDraftAssetMutation()
  const audit = useMutation({
    mutationFn: async (assets: readonly AssetCard[]) =>
      assets.length > 0 ? inspectStoredWorldAssetReferences(toSelections(assets)) : NO_REFERENCES,
    onError: (error) => logFailure('inspect batch deletion references', error),
  })
  const busy = batch.running || deletion.isPending
  const canDeleteSelection = selection.active && !selection.deletionBlocked && !busy

  function openConfirmation() {
    if (!canDeleteSelection) return
    setOpen(true)
    audit.mutate(selection.assets)
  }

  async function deleteSelectedAssets() {
    try {
      if (selection.assets.length > 0) await deletion.deleteAssets(selection.assets)
      for (const { id } of selection.drafts) await draftUpdate.mutateAsync({ draftAssetId: id, patch: { status: 'dismissed' } })
      setOpen(false)
      selection.clear()
    } catch (error) {
      logFailure('batch asset deletion', error)
      appToast.errorFrom(error, t('worlds.batchDelete.failed'))
    }
  }

  function deleteContextAssets(asset: AssetCard) {
    if (selection.isAmongSeveral(asset)) openConfirmation()
    else if (!busy && !selection.isGenerating(asset)) void deletion.deleteAsset(asset)
  }

  return {
    busy,
    running: batch.running,
    openConfirmation,
    deleteContextAssets,
    deleteByKey: () => (selection.assets[0] ? deleteContextAssets(selection.assets[0]) : openConfirmation()),
    dialog: {
      open,
      worldAssetCount: selection.assets.length,
      draftCount: selection.drafts.length,
      audit: audit.data ?? null,
      auditLoading: audit.isPending,
      auditError: audit.isError,
      deleteLoading: busy,
      onOpenChange: (wanted: boolean) => setOpen(wanted || batch.running),
      onConfirm: () => {
        if (audit.data && canDeleteSelection) void batch.run(deleteSelectedAssets)
      },
    },
  }
}
