import { ignoredCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { findLostReference, type MediaRun, REFERENCE_MISSING } from '#schema/canvas/generation-run/index'
import { canceledVideoGenerationPatch, stoppedImageGenerationPatch } from '#schema/canvas/generation-state/index'
import { findLostPicture } from '#interface-rules/image-run/awaited-look'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { tell } from './control/cloud-cancel'
import { patchRun } from './run-writes'

/**
 * Nobody pays for a queued picture or clip because something else was stopped that it waited for: it is cancelled as well. Throws where that
 * has failed.
 */
export function isCancelledWithReference(editor: CanvasEditor, run: MediaRun): boolean {
  const { activeWorld, worldAssetGenerationStates, project } = editor.get()
  const document = editor.documentRef.current
  const end = findLostReference(run, document) ?? findLostPicture(run, document, activeWorld, worldAssetGenerationStates, project.id)
  if (end === 'failed') throw new Error(REFERENCE_MISSING)
  if (end === undefined) return false
  const patch = run.kind === 'image' ? stoppedImageGenerationPatch(run.state) : canceledVideoGenerationPatch(run.state, run.runId)
  patchRun(editor, run, patch, ignoredCanvasHistoryCommit('generation.stop'))
  tell(editor, 'canvas.generationTasks.canceledWithReference')
  return true
}
