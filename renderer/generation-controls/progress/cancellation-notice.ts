import type { CloudTaskCancellation } from '#schema/generation/results'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'

/** The cloud may have begun the task since it offered a refund, and then it stays charged. */
export function describeCloudCancellation({ cancellationMode, refundedCredits: credits }: CloudTaskCancellation, t: Translate): string {
  if (credits > 0) return interpolateMessage(t('canvas.generationTasks.creditsRefunded'), { credits })
  return t(`canvas.generationTasks.${cancellationMode === 'stop_waiting' ? 'stopWaitingNotice' : 'canceledBeforeSubmission'}`)
}
