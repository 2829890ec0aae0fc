import { type ReactNode, useId } from 'react'
import { Button, classNames, TableCell, TableHead, TableRow } from '../../foundation/controls'
import { localizeUserError } from '../../foundation/errors'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { toIntlLocale } from '../../foundation/texts/locale'
import { FailureNotice } from '../form-parts'
import { formatCredits } from '../service-texts'
import { formatDate, historyRows, transactionDescription } from './transaction-rules'
import type { CreditHistoryQuery } from './use-credit-history'

export function CreditHistory({ history }: { history: CreditHistoryQuery }) {
  const { t, locale } = useI18n()
  const titleId = useId()
  const dates = new Intl.DateTimeFormat(toIntlLocale(locale), { dateStyle: 'medium', timeStyle: 'short' })
  const pages = history.data?.pages ?? []
  const rows = historyRows(pages)
  const { isFetching, isFetchNextPageError } = history

  function status(): ReactNode {
    if (history.isPending) return t('account.credits.loading')
    if (!history.isError) return rows.length === 0 && t('account.credits.empty')
    const retry = () => void (isFetchNextPageError ? history.fetchNextPage() : history.refetch())
    return (
      <FailureNotice className="flex items-center justify-between gap-3">
        {localizeUserError(history.error, t, 'common.errors.requestFailed')}
        <Button variant="secondary" size="sm" disabled={isFetching} onClick={retry}>
          {t('common.actions.retry')}
        </Button>
      </FailureNotice>
    )
  }

  return (
    <section aria-busy={isFetching} className="flex min-h-0 flex-col rounded-xl border border-border bg-card p-2">
      <header className="flex items-baseline justify-between gap-3 p-3">
        <h2 id={titleId} className="text-base font-semibold">
          {t('account.credits.historyTitle')}
        </h2>
        {pages[0] && (
          <p className="text-xs text-fg-muted">
            {interpolateMessage(t('account.credits.recordCount'), { count: formatCredits(pages[0].total, locale) })}
          </p>
        )}
      </header>
      <div className="min-h-0 overflow-y-auto">
        <table aria-labelledby={titleId} className="w-full table-fixed border-collapse text-sm">
          <thead className="sticky top-0 bg-card">
            <TableRow>
              <TableHead className="w-52">{t('account.credits.time')}</TableHead>
              <TableHead>{t('account.credits.reason')}</TableHead>
              <TableHead className="w-32 text-right">{t('account.credits.change')}</TableHead>
              <TableHead className="w-32 text-right">{t('account.credits.balanceAfter')}</TableHead>
            </TableRow>
          </thead>
          <tbody className="tabular-nums">
            {rows.map((row, index) => (
              <TableRow key={row.id || index} className="last:border-0">
                <TableCell>{formatDate(row.createdAt, dates)}</TableCell>
                <TableCell className="text-fg wrap-anywhere">{transactionDescription(row, t, locale)}</TableCell>
                <TableCell className={classNames('text-right', row.amountCredits > 0 ? 'text-fg-brand' : 'text-fg')}>
                  {row.amountCredits > 0 && '+'}
                  {formatCredits(row.amountCredits, locale)}
                </TableCell>
                <TableCell className="text-right">{formatCredits(row.balanceAfter, locale)}</TableCell>
              </TableRow>
            ))}
            {status() && (
              <tr>
                <TableCell colSpan={4} className="text-center">
                  {status()}
                </TableCell>
              </tr>
            )}
          </tbody>
        </table>
      </div>
      {history.hasNextPage && !isFetchNextPageError && (
        <Button
          variant="secondary"
          className="my-2 flex-none self-center"
          disabled={isFetching}
          onClick={() => void history.fetchNextPage()}
        >
          {t(history.isFetchingNextPage ? 'account.credits.loadingMore' : 'account.credits.loadMore')}
        </Button>
      )}
    </section>
  )
}
