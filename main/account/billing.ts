/*
 * Reads the balance, transactions and products of an account, and creates and refreshes orders,
 * all through the session's `requestCloudApi`. Answers are unknown JSON, so they go through
 * parsers before a caller sees them. Nothing but the session is kept here, so each call asks the
 * service again.
 */
import type { BillingCheckout, BillingSelection, CreditTransactionPage, PaymentProvider } from '#bridge/billing'
import { clamp, numberOr, toList, toRecord, toText } from '#schema/record-reading'
import type { AuthSessionService } from './auth-session-service'
import { parseBalance, parseBillingProducts, parseCreditOrder, parseCreditTransaction } from './billing-answers'

const BILLING_TIMEOUT_MS = 15_000
const MAX_PAGE_SIZE = 200

type Session = Pick<AuthSessionService, 'requestCloudApi'>

/** The credits of the signed-in account, and the orders that buy more. */
export class Billing {
  readonly #session: Session

  constructor(session: Session) {
    this.#session = session
  }

  async getBillingBalance(): Promise<number | null> {
    return parseBalance(await this.#read('/v1/billing/balance?include_recent_transactions=false'))
  }

  async getBillingTransactions(limit = 50, offset = 0): Promise<CreditTransactionPage> {
    // Values out of range are moved into it and not refused: a limit of 0 with an offset of -1
    // asks for `limit=1&offset=0`.
    const page = toRecord(
      await this.#read(`/v1/billing/transactions?limit=${clamp(limit, 1, MAX_PAGE_SIZE)}&offset=${Math.max(offset, 0)}`),
    )
    return { transactions: toList(page.items).map(parseCreditTransaction), total: numberOr(page.total, 0) }
  }

  async getBillingProducts() {
    return parseBillingProducts(await this.#session.requestCloudApi('GET', '/v1/billing/products'))
  }

  async createBillingCheckout(selection: BillingSelection, provider: PaymentProvider = 'wechatpay'): Promise<BillingCheckout> {
    // A plain string is the id of a package, anything else carries an amount in cents. The service
    // gets one of the two fields, never both.
    const bought = typeof selection === 'string' ? { package_id: selection } : { custom_amount_cents: selection.customAmountCents }
    const answer = toRecord(await this.#session.requestCloudApi('POST', '/v1/billing/checkout', { ...bought, provider }))
    const order = parseCreditOrder(answer.order)
    // The user would wait for a payment that nobody can ask about.
    if (!order.id) throw new Error('Checkout response did not include an order.')
    return { order, checkoutUrl: toText(answer.checkout_url), balanceCredits: parseBalance(answer) }
  }

  async getBillingOrder(orderId: string) {
    // Encoded, so that an id with a slash stays one segment of the path: "a/b" becomes "a%2Fb".
    return parseCreditOrder(await this.#session.requestCloudApi('POST', `/v1/billing/orders/${encodeURIComponent(orderId)}/refresh`))
  }

  /**
   * Gives the balance and the transactions a limit of 15 seconds. The other calls pass no options
   * of their own.
   */
  #read(path: string): Promise<unknown> {
    return this.#session.requestCloudApi('GET', path, undefined, { timeoutMs: BILLING_TIMEOUT_MS })
  }
}
