/*
 * Tells the user that the canvas could not be opened, with an explanation drawn from the error,
 * and offers a retry that is left entirely to the parent.
 */
import { Button } from '../foundation/controls'
import { localizeUserError } from '../foundation/errors'
import { useI18n } from '../foundation/texts/i18n'

interface Props {
  /**
   * Anything can be thrown, so the type stays unknown and localizeUserError makes the text.
   */
  error: unknown
  onRetry: () => void
}

/** Stands where the canvas would be. */
export function CanvasLoadFailure({ error, onRetry }: Props) {
  const { t } = useI18n()
  return (
    <div role="alert" className="absolute inset-0 grid place-content-center justify-items-center gap-2 p-8 text-center">
      <h2 className="text-xl font-semibold">{t('canvasDocument.loadFailed')}</h2>
      <p className="text-fg-secondary">{localizeUserError(error, t, 'canvasDocument.loadFailedHint')}</p>
      <Button className="mt-4" onClick={onRetry}>
        {t('common.actions.retry')}
      </Button>
    </div>
  )
}
