/*
 * Sells credit packages: it makes an order from a checkout and grants the credits when the order
 * is paid. newOrder checks the provider and the selection and copies what was bought into the
 * order; create files it, and pay later turns it from pending to paid. Making an order moves no
 * credits.
 */
import { type JsonRecord, numberOr } from '#schema/record-reading'
import { cloudRefusal } from './cloud-desk'
import type { Credits } from './credits'

const CREDITS_PER_CNY = 10
const ORDER_LIFE_MS = 15 * 60_000

/**
 * Takes yuan and dollars and keeps cents: 20 yuan become 2000, 3 dollars become 300.
 */
const creditPackage = (id: string, name: string, credits: number, yuan: number, dollars: number, benefits: string[] = []) => ({
  id,
  name,
  credits,
  price_cents: yuan * 100,
  stripe_price_cents: dollars * 100,
  stripe_currency: 'USD',
  description: '',
  benefit_codes: benefits,
})

export const PRODUCTS = {
  packages: [
    creditPackage('starter_20', 'Starter', 200, 20, 3),
    creditPackage('team_1000', 'Standard', 10_000, 1000, 140),
    creditPackage('growth_2000', 'Growth', 21_000, 2000, 280),
    creditPackage('production_5000', 'Production', 54_000, 5000, 700, ['workflow_consultation', 'priority_escalation']),
  ],
  credits_per_cny: CREDITS_PER_CNY,
  payment_providers: ['wechatpay', 'stripe'],
  wechat_custom_recharge: { min_amount_cents: 1000, max_amount_cents: 1_000_000, step_amount_cents: 100 },
}

export type Order = ReturnType<typeof newOrder>

export class Orders {
  readonly all: Order[] = []
  readonly #credits: Credits

  constructor(credits: Credits) {
    this.#credits = credits
  }

  create(accountId: string, checkout: JsonRecord): Order {
    // Throws for a bad checkout before anything is filed, so a refusal uses up no order number.
    const order = newOrder(`order-${this.all.length + 1}`, accountId, checkout)
    this.all.push(order)
    return order
  }

  /** What the payment provider tells the service when the user has paid. */
  pay(orderId: string): void {
    const order = this.all.find(({ id }) => id === orderId)
    // An unknown id ends here too, as its status is undefined. An order that is already paid is
    // refused, so its credits are granted once.
    if (order?.status !== 'pending') throw new Error(`There is no pending order ${orderId}.`)
    Object.assign(order, { status: 'paid', paid_at: new Date().toISOString() })
    this.#credits.grant(order.account_id, order.credits, { reason: `Purchased ${order.package_name} credit package.` })
  }
}

function newOrder(id: string, accountId: string, checkout: JsonRecord) {
  const { provider } = checkout
  if (provider !== 'stripe' && provider !== 'wechatpay') throw cloudRefusal(400, 'BILLING_PROVIDER_INVALID', 'There is no such provider.')
  const byCard = provider === 'stripe'
  // A known package goes before a custom amount. Custom amounts are open to WeChat Pay only; with
  // a card, an unknown package is refused.
  const bought = PRODUCTS.packages.find(({ id }) => id === checkout.package_id) ?? (byCard ? undefined : customPackage(checkout))
  if (!bought) throw cloudRefusal(400, 'BILLING_SELECTION_INVALID', 'This is not on offer.')
  return {
    id,
    account_id: accountId,
    package_id: bought.id,
    package_name: bought.name,
    credits: bought.credits,
    benefit_codes: bought.benefit_codes,
    amount_cents: byCard ? bought.stripe_price_cents : bought.price_cents,
    currency: byCard ? 'USD' : 'CNY',
    status: 'pending',
    provider,
    checkout_url: byCard ? `https://checkout.stripe.com/c/pay/${id}` : `weixin://wxpay/bizpayurl?pr=${id}`,
    expires_at: new Date(Date.now() + ORDER_LIFE_MS).toISOString(),
    paid_at: null as string | null,
  }
}

function customPackage({ custom_amount_cents }: JsonRecord) {
  // The fallback of 0 lies below the minimum, so it can't pass the check that follows.
  const cents = numberOr(custom_amount_cents, 0)
  const { min_amount_cents, max_amount_cents, step_amount_cents } = PRODUCTS.wechat_custom_recharge
  // Both limits are themselves allowed. 1500 cents pass; 1050 fail, because 50 are left over after
  // whole yuan.
  if (cents < min_amount_cents || cents > max_amount_cents || cents % step_amount_cents !== 0) return undefined
  // 1500 cents are 15 yuan and give 150 credits. The dollar price can be 0 because no card order
  // gets here.
  return creditPackage('custom', 'Custom amount', (cents / 100) * CREDITS_PER_CNY, cents / 100, 0)
}
