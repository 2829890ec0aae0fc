/*
 * Shows the credit balance of an account as a button in the rail. The balance from the query is
 * turned into a level and two spellings; the level then decides the hint, the look and where a
 * click leads.
 */
import { Zap } from 'lucide-react'
import { Button } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { requestCreditRecharge } from '../../library/account/credit-recharge-request'
import { useBalanceAfterRuns, useBillingBalanceQuery } from '../../library/account/use-billing-balance'
import './app-rail.css'
import { creditLevel, formatCredits } from './credit-balance'

export interface CreditBalanceIndicatorProps {
  userId: string
  onOpenProfile: () => void
}

export function CreditBalanceIndicator({ userId, onOpenProfile }: CreditBalanceIndicatorProps) {
  const { t, locale } = useI18n()
  const { data, isError } = useBillingBalanceQuery(userId)
  useBalanceAfterRuns(userId)
  // A query can keep its last data after a failed refetch. Dropping it shows a dash in place of an
  // outdated number, and the level becomes 'fine'.
  const balance = isError ? undefined : data
  const level = creditLevel(balance)
  const { exact, short } = formatCredits(balance, locale)
  const label = `${t('account.credits.balance')}: ${exact}`
  // The hint also steers the click: with 9.5 or 0 credits there is one and the button asks for a
  // recharge, with 10 there is none and it opens the profile.
  const hint = level === 'fine' ? null : t(level === 'empty' ? 'appShell.credits.emptyBalance' : 'appShell.credits.lowBalance')
  return (
    <WithTooltip
      side="right"
      tooltip={
        <>
          {label}
          {hint && <span className="block text-fg-secondary">{hint}</span>}
        </>
      }
    >
      <Button
        type="button"
        variant="none"
        aria-label={hint ? `${label}. ${hint}` : label}
        data-level={level}
        className="rail-credits"
        onClick={() => (hint ? requestCreditRecharge() : onOpenProfile())}
      >
        {level === 'empty' ? (
          t('appShell.credits.buy')
        ) : (
          <>
            <Zap size={15} fill="currentColor" />
            {short}
            {level === 'low' && <span className="text-3xs">{t('appShell.credits.recharge')}</span>}
          </>
        )}
      </Button>
    </WithTooltip>
  )
}
