import { FeedbackLine } from '../feedback-line'
import type { ActionPlace, ConnectionActions } from './use-connection-actions'

/** How the latest action ended, where it was started. */
export function ActionFeedback({ actions: { feedback }, at }: { actions: ConnectionActions; at: ActionPlace }) {
  return feedback?.at === at ? <FeedbackLine {...feedback} /> : null
}
