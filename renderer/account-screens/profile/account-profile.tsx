import { RefreshCw, UserRound, Zap } from 'lucide-react'
import { useEffect } from 'react'
import type { AccountUser } from '#bridge/auth'
import { Button, classNames } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import { AppPage, AppPageHeader } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { requestCreditRecharge } from '../../library/account/credit-recharge-request'
import { useBillingBalanceQuery } from '../../library/account/use-billing-balance'
import { formatCredits } from '../service-texts'
import { CreditHistory } from './credit-history'
import { IdentityCard } from './identity-card'
import { useCreditHistory } from './use-credit-history'

export function AccountProfile({ user, onBack }: { user: AccountUser; onBack: () => void }) {
  const { t, locale } = useI18n()
  const balance = useBillingBalanceQuery(user.id)
  const history = useCreditHistory(user.id)
  const isRefreshing = balance.isFetching || history.isFetching
  const { refetch: refetchBalance } = balance
  // The rail's balance may be older than the history that stands beside it here.
  useEffect(() => void refetchBalance(), [refetchBalance])
  return (
    <AppPage contentClassName="h-full min-h-140 grid-rows-[auto_auto_minmax(12rem,1fr)] gap-5">
      <AppPageHeader
        className="mb-3"
        title={t('account.title')}
        icon={UserRound}
        backAction={{ label: t('common.actions.back'), onClick: onBack }}
      />
      <div className="grid gap-5 *:rounded-xl *:border *:border-border *:bg-card *:p-5 lg:grid-cols-2">
        <IdentityCard user={user} />
        <section aria-busy={balance.isFetching} className="flex items-start justify-between gap-4">
          <div className="grid gap-1">
            <h2 className="text-xs text-fg-muted">{t('account.credits.balance')}</h2>
            <p className="flex items-center gap-2 text-2xl font-semibold tabular-nums">
              <Zap size={22} fill="currentColor" className="text-brand" />
              {typeof balance.data === 'number' ? formatCredits(balance.data, locale) : '—'}
            </p>
            <p className="text-fg-secondary">{t('account.credits.description')}</p>
          </div>
          <div className="flex flex-none gap-2">
            <WithTooltip tooltip={t('account.credits.refresh')}>
              <Button
                variant="secondary"
                size="iconLg"
                aria-label={t('account.credits.refresh')}
                disabled={isRefreshing}
                onClick={() => void Promise.all([balance.refetch(), history.refetch()])}
              >
                <RefreshCw className={classNames(isRefreshing && 'motion-safe:animate-spin')} />
              </Button>
            </WithTooltip>
            <Button size="lg" onClick={requestCreditRecharge}>
              {t('account.credits.recharge.action')}
            </Button>
          </div>
        </section>
      </div>
      <CreditHistory history={history} />
    </AppPage>
  )
}
