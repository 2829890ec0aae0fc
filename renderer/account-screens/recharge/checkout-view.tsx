/*
 * Shows an order that still has to be paid, or the notice that it failed. The provider of the
 * order picks one of two panel sets: buttons that open a card payment, or a QR code to scan. Both
 * read the order's figures through OrderSummary and take their actions and links from the checkout
 * object, which the dialog owns. Nothing here changes the order's status; a new status arrives
 * through the props.
 */
import { ChevronLeft, CreditCard, ExternalLink } from 'lucide-react'
import type { CreditOrder } from '#bridge/billing'
import { Button, Credits } from '../../foundation/controls'
import { localizeUserError } from '../../foundation/errors'
import { useI18n } from '../../foundation/texts/i18n'
import { FailureNotice } from '../form-parts'
import { findPackageText, formatBillingMoney, formatCredits } from '../service-texts'
import type { Checkout } from './use-checkout'
import { PaymentQrCode, WeChatPayBrand } from './wechat-pay'

/**
 * The order is passed beside checkout because the dialog's checkout has no order until one is
 * created. The dialog renders this view only when there is one.
 */
interface CheckoutViewProps {
  order: CreditOrder
  checkout: Checkout
}

/** An order that isn't paid. */
export function CheckoutView({ order, checkout }: CheckoutViewProps) {
  const { t } = useI18n()
  // Any provider other than stripe gets the QR code panels.
  const Panels = order.provider === 'stripe' ? CardPanels : WeChatPayPanels
  // The way back to the packages is offered in both cases, so a failed order isn't a dead end.
  // Only a pending order shows the means to pay.
  return (
    <div className="m-auto grid w-full max-w-3xl gap-4 pb-16">
      <Button variant="ghost" className="justify-self-start" iconLeft={<ChevronLeft />} onClick={checkout.changePackage}>
        {t('account.credits.recharge.checkout.back')}
      </Button>
      {order.status === 'pending' ? (
        <div className="grid gap-5 *:grid *:content-center *:gap-4 *:rounded-xl *:border *:border-border *:bg-card *:p-6 md:grid-cols-2">
          <Panels order={order} checkout={checkout} />
        </div>
      ) : (
        <FailureNotice>{t('account.credits.recharge.failed')}</FailureNotice>
      )}
    </div>
  )
}

function CardPanels({ order, checkout: { paymentWindow, browser, orderError } }: CheckoutViewProps) {
  const { t } = useI18n()
  // One notice serves three sources, and the first that is set wins: the payment window, then the
  // browser, then the order itself. An older window error therefore hides a newer one from the
  // browser button until paymentWindow clears it.
  const failure = paymentWindow.error ?? browser.error ?? orderError
  // The fallback has to follow the same precedence: only a window error may say that opening
  // failed, and the other two get the general request message.
  const fallback = paymentWindow.error ? 'account.credits.recharge.checkout.openFailed' : 'common.errors.requestFailed'
  // The two buttons are separate mutations with their own pending state, so one can spin while the
  // other stays usable. The first is given the order id, the second takes no argument.
  return (
    <>
      <section>
        <p className="text-xs text-fg-muted">{t('account.credits.recharge.checkout.summary')}</p>
        <OrderSummary order={order} />
        <p className="text-fg-secondary">{t('account.credits.recharge.catalog.oneTime')}</p>
      </section>
      <section>
        <h3 className="text-base font-semibold">{t('account.credits.recharge.checkout.waiting')}</h3>
        <Button size="lg" iconLeft={<CreditCard />} loading={paymentWindow.isPending} onClick={() => paymentWindow.mutate(order.id)}>
          {t(paymentWindow.isPending ? 'account.credits.recharge.checkout.opening' : 'account.credits.recharge.checkout.open')}
        </Button>
        <Button variant="secondary" iconLeft={<ExternalLink />} loading={browser.isPending} onClick={() => browser.mutate()}>
          {t('account.credits.recharge.checkout.browser')}
        </Button>
        <p className="text-xs text-fg-muted">{t('account.credits.recharge.checkout.help')}</p>
        <FailureNotice>{failure && localizeUserError(failure, t, fallback)}</FailureNotice>
      </section>
    </>
  )
}

function WeChatPayPanels({ order, checkout }: CheckoutViewProps) {
  const { t } = useI18n()
  return (
    <>
      <section className="justify-items-center">
        <PaymentQrCode link={checkout.checkoutUrl} />
        <p className="text-center text-fg-secondary">{t('account.credits.recharge.scanHint')}</p>
      </section>
      <section>
        <WeChatPayBrand label={t('account.credits.recharge.title')} />
        <OrderSummary order={order} />
        <p role="status" className="flex items-center gap-2 text-fg-secondary">
          <span className="size-2 rounded-full bg-brand motion-safe:animate-pulse" />
          {t('account.credits.recharge.waiting')}
        </p>
      </section>
    </>
  )
}

function OrderSummary({ order }: { order: CreditOrder }) {
  const { t, locale } = useI18n()
  // Name, amount and credits come from the order, so the summary shows what was ordered even if
  // the catalog has changed since. The order's own packageName stands in when there is no
  // translated name for the package id.
  return (
    <div className="grid gap-1">
      <p className="text-base font-semibold">{findPackageText(order.packageId, 'name', locale) ?? order.packageName}</p>
      <p className="text-2xl font-semibold tabular-nums">{formatBillingMoney(order.amountCents, order.currency, locale)}</p>
      <Credits className="text-sm">
        {formatCredits(order.credits, locale)} {t('account.credits.recharge.creditsUnit')}
      </Credits>
    </div>
  )
}
