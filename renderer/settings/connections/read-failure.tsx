/*
 * Shows a failed read as an error line with a retry button beside it; the caller supplies both the
 * message and what retrying does.
 */
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { FeedbackLine } from '../feedback-line'

export function ReadFailure({ text, onRetry }: { text: string; onRetry: () => void }) {
  const { t } = useI18n()
  return (
    <div className="flex flex-wrap items-center gap-3">
      <FeedbackLine failed text={text} />
      <Button variant="secondary" size="sm" onClick={onRetry}>
        {t('common.actions.retry')}
      </Button>
    </div>
  )
}
