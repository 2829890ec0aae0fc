/*
 * Shows a number of credits with a label for screen readers, since the bare figure doesn't say
 * what it counts.
 */
import { Credits } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'

/** On the button that spends them. */
export function ButtonCreditCost({ credits }: { credits: number }) {
  const { t } = useI18n()
  return (
    <Credits role="img" aria-label={`${t('canvas.prompt.credits.estimated')} ${credits}`} className="text-inherit">
      {credits}
    </Credits>
  )
}
