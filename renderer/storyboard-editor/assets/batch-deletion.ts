import { type OutsideChange, recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import type { GeneratedScriptAsset } from '#schema/production/generated-script'
import type { WorldAssetSelection } from '#schema/records/new-world-records'
import {
  listAssetPlaces,
  type RemovedScriptAsset,
  removeScriptAssets,
  restoreScriptAssets,
} from '#interface-rules/script-assets/asset-edits'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { queryClient } from '../../library/query-cache'
import { deleteStoredWorldAssets, undoStoredWorldAssetDeletion } from '../../library/worlds/stored-worlds'
import { invalidateWorld, showWorldBundle } from '../../library/worlds/world-cache'
import { readScriptData } from '../../script-workflows/assets/prepare-assets'
import { createDeletionStep } from '../../workbench/editing/world-edits'
import { perEditor } from '../../workbench/features/per-editor'
import { reportOperationError } from '../operation-notice'
import { updateAssets } from './update-assets'

const UNDO_MS = 10_000

interface Deletion {
  windowId: string
  removed: RemovedScriptAsset[]
  undoToken: string | undefined
  outside: OutsideChange | undefined
}

/** Deletes assets from their script and from the project's world. The last deletion can be taken back, once. */
export const batchDeletion = perEditor((editor) => {
  let latest: Deletion | undefined

  /** Tells the user itself of a failure, after which the script is as it was. */
  async function deleteAssets(
    windowId: string,
    assets: readonly GeneratedScriptAsset[],
    entities: WorldAssetSelection[],
  ): Promise<boolean> {
    const { t, project } = editor.get()
    const worldId = project.activeWorldId
    const ids = new Set(assets.map(({ id }) => id))
    const script = readScriptData(editor, windowId)?.script
    if (!script) return false
    try {
      const deleted = worldId && entities.length > 0 ? await deleteStoredWorldAssets({ worldId, assets: entities }) : undefined
      const outside = deleted && createDeletionStep(t, deleted)
      const commit = recordedCanvasHistoryCommit('script.update', { screen: windowId, ...(outside && { outside }) })
      const isRemoved = editor.isOpen() && updateAssets(editor, windowId, (current) => removeScriptAssets(current, ids), commit)
      if (deleted) invalidateWorld(queryClient, deleted.worldId)
      if (!isRemoved && !deleted) return false
      const deletion = { windowId, removed: listAssetPlaces(script, ids), undoToken: deleted?.undoToken, outside }
      latest = deletion
      appToast.success(interpolateMessage(t('worlds.batchDelete.deleted'), { count: ids.size }), {
        duration: UNDO_MS,
        action: { label: t('common.actions.undo'), onClick: () => void undo(deletion) },
      })
      return true
    } catch (error) {
      console.error('[TovanStudio][scripts] batch asset deletion failed', error)
      reportOperationError(editor, t('worlds.batchDelete.failed'))
      return false
    }
  }

  async function undo(deletion: Deletion) {
    const { t } = editor.get()
    try {
      if (deletion !== latest) throw new Error('A newer script asset batch deletion replaced this undo action.')
      latest = undefined
      if (deletion.undoToken) showWorldBundle(queryClient, await undoStoredWorldAssetDeletion(deletion.undoToken))
      const { windowId, removed, outside } = deletion
      const back = outside && { undo: () => outside.redo(), redo: () => outside.undo() }
      const commit = recordedCanvasHistoryCommit('script.update', { screen: windowId, ...(back && { outside: back }) })
      const isRestored = editor.isOpen() && updateAssets(editor, windowId, (script) => restoreScriptAssets(script, removed), commit)
      if (!isRestored) throw new Error('The script is no longer available.')
      appToast.success(t('worlds.batchDelete.restored'))
    } catch (error) {
      console.error('[TovanStudio][scripts] undo batch asset deletion failed', error)
      reportOperationError(editor, t('worlds.batchDelete.restoreFailed'))
    }
  }

  return deleteAssets
})
