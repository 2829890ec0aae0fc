/*
 * Runs a recharge from start to end in one fullscreen dialog. The state of the order picks the
 * content: no order shows the packages, a paid one the closing view, and any other the checkout.
 * useCheckout holds the order and its actions, and this component adds the queries for products
 * and prices and the choice of payment method. Closing goes through one function, which the
 * checkout can refuse.
 */
import { useQuery } from '@tanstack/react-query'
import { X } from 'lucide-react'
import { useState } from 'react'
import type { CreditOrder, PaymentProvider } from '#bridge/billing'
import { Button, classNames } from '../../foundation/controls'
import { localizeUserError } from '../../foundation/errors'
import { Dialog, DialogClose, DialogDescription, DialogTitle, FullscreenDialogContent } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import type { MessageKey } from '../../foundation/texts/messages'
import type { Locale } from '../../foundation/texts/text-tree'
import { useCloudGenerationAccountQuery } from '../../generation-controls'
import type { AccountService } from '../../library/account/account-service'
import { CheckoutView } from './checkout-view'
import { CreditPackagePicker } from './credit-package-picker'
import { PaidView } from './paid-view'
import { useCheckout } from './use-checkout'
import { useRefreshAfterPayment } from './use-refresh-after-payment'

interface CreditRechargeDialogProps {
  api: AccountService
  open: boolean
  onClose: () => void
}

/** One for each account. Closing hides it, and a payment that is under way is still followed. */
export function CreditRechargeDialog({ api, open, onClose }: CreditRechargeDialogProps) {
  const { t, locale } = useI18n()
  // Called here and not in the views, because the views are swapped as the order changes and the
  // checkout has to outlast them.
  const checkout = useCheckout(api, useRefreshAfterPayment())
  const { order, creation } = checkout
  // Nothing is fetched until the dialog is opened. The key has no user id, so accounts share one
  // cached list.
  const products = useQuery({ queryKey: ['account', 'billing-products'], queryFn: () => api.getBillingProducts(), enabled: open })
  // Prices serve only the estimates beside the packages, so the query rests once an order exists.
  const pricing = useCloudGenerationAccountQuery({ enabled: open && !order })
  // Null means that the user hasn't chosen, and the language decides: wechatpay for zh, stripe for
  // the others.
  const [choice, setChoice] = useState<{ provider: PaymentProvider; locale: Locale } | null>(null)
  // A choice holds only for the language it was made in: wechatpay picked in English is dropped on
  // a switch to Japanese, and stripe applies again. Setting state while rendering makes React
  // start over at once with null, and the condition is then false, so it can't loop.
  if (choice && choice.locale !== locale) setChoice(null)
  // The description is hidden from sight while packages or a failure are shown, but it stays in
  // the page for screen readers.
  const hidesDescription = !order || (order.status !== 'pending' && order.status !== 'paid')
  // An error from loading the products comes before one from creating an order.
  const failure = products.error ?? creation.error

  function close() {
    // When leave returns false the dialog stays open and nothing is reset. Escape, the close
    // button and the done action of the paid view all pass through here.
    if (!checkout.leave()) return
    setChoice(null)
    onClose()
  }

  return (
    <Dialog open={open} onOpenChange={close}>
      <FullscreenDialogContent className="flex flex-col gap-5 px-8 py-4" onEscapeKeyDown={close}>
        <header className="flex min-h-10 flex-none items-center justify-between gap-4">
          <div>
            <DialogTitle className="text-xl">
              {t(order ? 'account.credits.recharge.action' : 'account.credits.recharge.catalog.title')}
            </DialogTitle>
            <DialogDescription className={classNames(hidesDescription && 'sr-only')}>{t(descriptionOf(order))}</DialogDescription>
          </div>
          <DialogClose asChild>
            <Button variant="secondary" size="iconLg" aria-label={t('common.actions.close')}>
              <X />
            </Button>
          </DialogClose>
        </header>
        {order ? (
          <div className="grid min-h-0 flex-1 overflow-y-auto">
            {order.status === 'paid' ? (
              <PaidView order={order} refresh={checkout.refresh} onDone={close} />
            ) : (
              <CheckoutView order={order} checkout={checkout} />
            )}
          </div>
        ) : (
          <CreditPackagePicker
            products={products.data}
            loading={products.isLoading}
            pricing={{ account: pricing.data, loading: pricing.isLoading, onRetry: () => void pricing.refetch() }}
            provider={choice?.provider ?? (locale === 'zh' ? 'wechatpay' : 'stripe')}
            submitting={creation.isPending}
            error={failure && localizeUserError(failure, t, 'common.errors.requestFailed')}
            onProviderChange={(provider) => setChoice({ provider, locale })}
            onConfirm={checkout.confirm}
            onRetry={() => {
              // Without the reset, the old creation error would stay on screen even after the
              // products have loaded again.
              creation.reset()
              void products.refetch()
            }}
          />
        )}
      </FullscreenDialogContent>
    </Dialog>
  )
}

/**
 * The order of the tests matters: after null and paid are dealt with, whatever isn't pending
 * counts as failed, so the last line sees only pending orders. A pending stripe order gets the
 * checkout text, any other pending one the hint to scan.
 */
function descriptionOf(order: CreditOrder | null): MessageKey {
  if (!order) return 'account.credits.recharge.choosePackage'
  if (order.status === 'paid') return 'account.credits.recharge.paidDescription'
  if (order.status !== 'pending') return 'account.credits.recharge.failed'
  return order.provider === 'stripe' ? 'account.credits.recharge.checkout.description' : 'account.credits.recharge.scanHint'
}
