import { CANVAS_CORRECTION, recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { type VideoOperationSource, videoOperationPatch } from '#schema/canvas/video-operation-patch'
import type { VideoOperation } from '#schema/generation/video-operation'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { findNode } from '../latest-node'

/**
 * Stores what the operation control reports. A measured source joins the undo step of the choice that asked for it, or makes
 * none: as a step of its own, undoing it would only have it measured and written again.
 */
export function createOperationWriter(editor: CanvasEditor, windowId: string) {
  let choice: { transactionId: string; undoCount: number } | undefined

  return (operation: VideoOperation | undefined, source?: VideoOperationSource): void => {
    const node = findNode(editor, windowId)
    if (!node) return
    const patch = videoOperationPatch(node.data, operation, source)
    const record = (transactionId: string) =>
      editor.updateWindowData(windowId, patch, recordedCanvasHistoryCommit('node.data', { transactionId }))
    if (!source) {
      const transactionId = crypto.randomUUID()
      choice = record(transactionId) ? { transactionId, undoCount: editor.get().historyState.undoCount } : undefined
      return
    }
    const { undoCount, canRedo } = editor.get().historyState
    if (choice?.undoCount === undoCount && !canRedo) record(choice.transactionId)
    else editor.updateWindowData(windowId, patch, CANVAS_CORRECTION)
  }
}
