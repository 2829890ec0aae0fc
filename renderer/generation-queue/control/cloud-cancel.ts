import type { MediaRun } from '#schema/canvas/generation-run/index'
import type { CloudTaskCancellation } from '#schema/generation/results'
import type { MessageKey } from '../../foundation/texts/messages'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { describeCloudCancellation } from '../../generation-controls'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { perEditor } from '../../workbench/features/per-editor'
import { executedRuns } from '../queue-state'

const NOTICE = { duration: 3000 }
const shownRefund = perEditor(() => ({ credits: 0, shownUntil: 0 }))

/** The clips of a batch all say the same, which is shown once. */
export function tell(editor: CanvasEditor, key: MessageKey, values: Record<string, number> = {}): void {
  const message = interpolateMessage(editor.get().t(key), values)
  if (editor.isOpen()) appToast.info(message, { ...NOTICE, id: message })
}

export function tellCancelFailed(editor: CanvasEditor, error: unknown): void {
  if (editor.isOpen()) appToast.errorFrom(error, editor.get().t('canvas.generationTasks.cancelFailed'), { ...NOTICE, id: 'cancel-failed' })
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

/** A run that the cloud has cancelled brings nothing any more. */
export function forgetCancelledRun(editor: CanvasEditor, { key }: MediaRun, { cancellationMode }: CloudTaskCancellation): void {
  if (cancellationMode !== 'stop_waiting') executedRuns(editor).delete(key)
}

/** Refunds that follow each other are added up in the notice that is still shown. */
export function tellCancellation(editor: CanvasEditor, cancellation: CloudTaskCancellation): void {
  if (!editor.isOpen()) return
  const refund = shownRefund(editor)
  const isRefund = cancellation.refundedCredits > 0
  if (isRefund) {
    refund.credits = cancellation.refundedCredits + (Date.now() < refund.shownUntil ? refund.credits : 0)
    refund.shownUntil = Date.now() + NOTICE.duration
  }
  const message = describeCloudCancellation({ ...cancellation, refundedCredits: isRefund ? refund.credits : 0 }, editor.get().t)
  appToast.info(message, { ...NOTICE, id: isRefund ? 'refund' : message })
}
