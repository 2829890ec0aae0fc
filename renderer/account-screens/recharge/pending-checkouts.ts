import type { BillingCheckout, BillingSelection, CreditOrder, PaymentProvider } from '#bridge/billing'
import type { AccountService } from '../../library/account/account-service'

type Api = Pick<AccountService, 'createBillingCheckout' | 'getBillingOrder'>

/** The same choice leads to the same order for as long as that can be paid, so that nobody pays twice for one wish. */
export class PendingCheckouts {
  readonly #api: Api
  readonly #checkouts = new Map<string, BillingCheckout>()

  constructor(api: Api) {
    this.#api = api
  }

  /** When the earlier order can't be read this fails, and creates none beside it. */
  async obtain(selection: BillingSelection, provider: PaymentProvider): Promise<BillingCheckout> {
    const key = `${provider}:${typeof selection === 'string' ? selection : `custom:${selection.customAmountCents}`}`
    const earlier = this.#checkouts.get(key)
    const order = earlier && (await this.#api.getBillingOrder(earlier.order.id))
    if (order && isReusable(order)) return { ...earlier, order }
    this.#checkouts.delete(key)
    const checkout = await this.#api.createBillingCheckout(selection, provider)
    this.#checkouts.set(key, checkout)
    return checkout
  }

  forget(orderId: string): void {
    for (const [key, { order }] of this.#checkouts) if (order.id === orderId) this.#checkouts.delete(key)
  }
}

/** One that was paid meanwhile is shown as paid. */
function isReusable({ status, expiresAt }: CreditOrder): boolean {
  return status === 'paid' || (status === 'pending' && (expiresAt === null || Date.parse(expiresAt) > Date.now()))
}
