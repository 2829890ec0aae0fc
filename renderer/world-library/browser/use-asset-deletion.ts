import { useContext } from 'react'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import type { WorldAssetSelection } from '#schema/records/new-world-records'
import type { AssetCard } from '#interface-rules/world-assets/index'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { useDeleteWorldAssetsMutation, useUndoWorldAssetDeletionMutation } from '../../library/worlds/world-asset-mutations'
import { worldScreenOf } from '../../workbench/editing/use-world-edits'
import { createDeletionStep } from '../../workbench/editing/world-edits'
import { EditorContext } from '../../workbench/editor/editor-context'
import { logFailure, useFailureToast } from '../use-failure-toast'

const UNDO_MS = 10_000

export type AssetDeletion = ReturnType<typeof useAssetDeletion>

export const toSelections = (assets: readonly AssetCard[]): WorldAssetSelection[] => assets.map(({ kind, id }) => ({ kind, entityId: id }))

/** Deletes without a question, and offers to take it back. Over a canvas, it is an undo step there, too. */
export function useAssetDeletion(worldId: string, undoScreen: string | undefined, onDeleted: (assetIds: string[]) => void) {
  const editor = useContext(EditorContext)
  const { t } = useI18n()
  const tellFailure = useFailureToast()
  const deletion = useDeleteWorldAssetsMutation()
  const undoing = useUndoWorldAssetDeletionMutation()

  async function undo(undoToken: string) {
    try {
      await undoing.mutateAsync(undoToken)
      appToast.success(t('worlds.batchDelete.restored'))
    } catch (error) {
      logFailure('undo batch asset deletion', error)
      appToast.errorFrom(error, t('worlds.batchDelete.restoreFailed'))
    }
  }

  async function deleteAssets(assets: readonly AssetCard[], onGone?: () => void): Promise<void> {
    const deleted = await deletion.mutateAsync({ worldId, assets: toSelections(assets) })
    const { deletedAssets, undoToken } = deleted
    if (editor?.isOpen()) {
      const step = { outside: createDeletionStep(t, deleted), screen: worldScreenOf(undoScreen) }
      editor.saveDocument(editor.documentRef.current, recordedCanvasHistoryCommit('world.edit', step))
    }
    onGone?.()
    onDeleted(assets.map(({ id }) => id))
    appToast.success(interpolateMessage(t('worlds.batchDelete.deleted'), { count: deletedAssets.length }), {
      duration: UNDO_MS,
      action: { label: t('common.actions.undo'), onClick: () => void undo(undoToken) },
    })
  }

  return {
    isPending: deletion.isPending,
    deleteAssets,
    /** Tells of its failure itself. */
    deleteAsset: (asset: AssetCard, onGone?: () => void) => deleteAssets([asset], onGone).catch(tellFailure),
  }
}
