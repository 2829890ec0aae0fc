/*
 * Answers the page's billing requests by joining `Billing` with the payment windows. Calls to the
 * service run inside `changes.recover`, and arguments are checked by `answer` first. To open a
 * checkout, the order is read afresh and its address taken from there, so the page supplies no
 * more than an order id.
 */
import { answer, type Handlers } from '../platform/bridge'
import type { AccountChanges } from './account-changes'
import { checkoutArguments, pageArguments, text } from './account-inputs'
import type { AuthSessionService } from './auth-session-service'
import { Billing } from './billing'
import type { PaymentWindows } from './payment-windows'

export function billingRequests(session: AuthSessionService, changes: AccountChanges, paymentWindows: PaymentWindows): Handlers<'auth'> {
  const billing = new Billing(session)
  return {
    getBillingBalance: () => changes.recover(billing.getBillingBalance()),
    getBillingTransactions: answer(pageArguments, (limit, offset) => changes.recover(billing.getBillingTransactions(limit, offset))),
    getBillingProducts: () => changes.recover(billing.getBillingProducts()),
    createBillingCheckout: answer(checkoutArguments, (selection, provider) =>
      changes.recover(billing.createBillingCheckout(selection, provider)),
    ),
    openBillingCheckout: answer(text('Billing order id'), async (orderId, { window }) => {
      const credential = session.getCredential()
      if (!credential) throw new Error('Authentication required.')
      const { provider, status, checkoutUrl, expiresAt } = await changes.recover(billing.getBillingOrder(orderId))
      // The user may sign out or switch accounts while the order is fetched. The token from before
      // the wait must still be the current one, or a window would open for another session.
      if (session.getCredential()?.token !== credential.token) throw new Error('Account session changed.')
      // An order that is paid, has no address or belongs to another provider gets no window, and
      // the request still succeeds.
      if (provider !== 'stripe' || status !== 'pending' || !checkoutUrl) return
      if (expiresAt && Date.parse(expiresAt) <= Date.now()) throw new Error('Payment order expired.')
      await paymentWindows.openBillingCheckoutWindow(window, { orderId, checkoutUrl, baseUrl: credential.baseUrl })
    }),
    getBillingOrder: answer(text('Billing order id'), async (orderId) => {
      const order = await changes.recover(billing.getBillingOrder(orderId))
      // Asking for the order is what closes its window once it is no longer pending. An order
      // without a window is left as it is.
      if (order.status !== 'pending') paymentWindows.close(orderId)
      return order
    }),
  }
}
