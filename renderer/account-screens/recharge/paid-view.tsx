/*
 * Confirms a paid order with its credits, its benefits and a button to finish. The figures come
 * from the order, so they are right even when the new balance couldn't be loaded.
 */
import { Check } from 'lucide-react'
import type { CreditOrder } from '#bridge/billing'
import { Badge, Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { benefitName, formatCredits } from '../service-texts'
import type { Checkout } from './use-checkout'

/**
 * `refresh` is started by `useCheckout` once the order is paid, not here. Its button appears only
 * after a failure and goes away during the retry, because a new `mutate` clears the error. The
 * payment itself isn't touched by that, and `onDone` stays available throughout.
 */
export function PaidView({ order, refresh, onDone }: { order: CreditOrder; refresh: Checkout['refresh']; onDone: () => void }) {
  const { t, locale } = useI18n()
  return (
    <div className="m-auto grid max-w-md justify-items-center gap-3 pb-16 text-center">
      <span className="grid size-16 place-items-center rounded-full bg-success-light text-success">
        <Check size={32} />
      </span>
      <h3 role="status" className="text-lg font-semibold">
        {t('account.credits.recharge.paid')}
      </h3>
      <p className="text-2xl font-semibold text-fg-brand tabular-nums">
        +{formatCredits(order.credits, locale)} {t('account.credits.recharge.creditsUnit')}
      </p>
      <p className="text-fg-secondary">{t('account.credits.recharge.readyToUse')}</p>
      <div className="flex flex-wrap justify-center gap-2">
        {order.benefitCodes.map((code) => (
          <Badge key={code}>{benefitName(code, locale)}</Badge>
        ))}
      </div>
      <div className="flex gap-2">
        {refresh.isError && (
          <Button variant="secondary" size="lg" onClick={() => refresh.mutate()}>
            {t('account.credits.recharge.refreshBalance')}
          </Button>
        )}
        <Button autoFocus size="lg" className="min-w-32" onClick={onDone}>
          {t('account.credits.recharge.done')}
        </Button>
      </div>
    </div>
  )
}
