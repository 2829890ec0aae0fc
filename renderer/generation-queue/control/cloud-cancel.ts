import type { CloudTaskCancellation } from '#schema/generation/results'
import type { MessageKey } from '../../foundation/texts/messages'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { describeCloudCancellation } from '../../generation-controls'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'

const NOTICE = { duration: 3000 }

export function tell(editor: CanvasEditor, key: MessageKey, values: Record<string, number> = {}): void {
  if (editor.isOpen()) appToast.info(interpolateMessage(editor.get().t(key), values), NOTICE)
}

export function tellCancelFailed(editor: CanvasEditor, error: unknown): void {
  if (editor.isOpen()) appToast.errorFrom(error, editor.get().t('canvas.generationTasks.cancelFailed'), NOTICE)
}

/** The cloud task that can still be cancelled with a refund. */
export function findRefundableTask(state: { generationCancellationMode?: unknown }, taskId: unknown): string | undefined {
  return state.generationCancellationMode === 'cancel_refund' && typeof taskId === 'string' && taskId ? taskId : undefined
}

/** Nothing when it has failed; the user is told. */
export async function cancelCloudTask(editor: CanvasEditor, taskId: string): Promise<CloudTaskCancellation | undefined> {
  try {
    return await window.tovan?.capabilities.cancelCloudGenerationTask(taskId)
  } catch (error) {
    tellCancelFailed(editor, error)
    return undefined
  }
}

export function tellCancellation(editor: CanvasEditor, cancellation: CloudTaskCancellation): void {
  if (editor.isOpen()) appToast.info(describeCloudCancellation(cancellation, editor.get().t), NOTICE)
}
