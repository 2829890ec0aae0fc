import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'

/** Stands in place of a list that could not be read, which must never look like an empty one. */
export function HomeLoadFailure({ of, onRetry }: { of: 'projects' | 'worlds'; onRetry: () => unknown }) {
  const { t } = useI18n()
  return (
    <div className="grid justify-items-center gap-3 py-16 text-center">
      <p role="alert">{t(`appShell.hero.loadFailed.${of}`)}</p>
      <Button type="button" variant="secondary" onClick={() => void onRetry()}>
        {t('common.actions.retry')}
      </Button>
    </div>
  )
}
