/*
 * Turns the service's billing answers into the program's own records, with amounts kept in cents.
 * No parser here throws by itself: a missing number or an unknown kind, status or currency gets a
 * fixed value instead. A maintainer who adds a value on the service's side must therefore add it
 * here too, or it silently reads as the fallback.
 */
import type { BillingPackage, BillingProducts, CreditOrder, CreditTransaction, Currency } from '#bridge/billing'
import { numberOr, readEnum, readRecord, readString, toList, toRecord, toText, toTexts } from '#schema/record-reading'

/** Null, never 0, when the answer names none. */
export function parseBalance(answer: unknown): number | null {
  // `Number.isFinite` doesn't convert: 0 stays 0, while '12' and a missing field give null.
  const credits = toRecord(answer).balance_credits
  return Number.isFinite(credits) ? Number(credits) : null
}

/**
 * Only 'consume' and 'refund' are told apart; any other kind reads as 'grant'.
 */
export function parseCreditTransaction(value: unknown): CreditTransaction {
  const entry = toRecord(value)
  // Without a kind the field is left out altogether, while a missing operation, task or project is
  // null.
  const generationKind = readString(entry, 'generation_kind')
  return {
    id: toText(entry.id),
    kind: readEnum(entry, ['consume', 'refund'], 'kind') ?? 'grant',
    ...(generationKind && { generationKind }),
    generationOperation: readString(entry, 'generation_operation') ?? null,
    amountCredits: numberOr(entry.amount_credits, 0),
    balanceAfter: numberOr(entry.balance_after, 0),
    reason: toText(entry.reason),
    generationTaskId: readString(entry, 'generation_task_id') ?? null,
    projectId: readString(entry, 'project_id') ?? null,
    createdAt: toText(entry.created_at),
  }
}

export function parseBillingProducts(value: unknown): BillingProducts {
  const products = toRecord(value)
  // Null means that no custom amount is on offer. The step falls back to 1 cent, not to 0 as the
  // two bounds do.
  const custom = readRecord(products, 'wechat_custom_recharge')
  return {
    packages: toList(products.packages).map(parseBillingPackage),
    creditsPerCny: numberOr(products.credits_per_cny, 0),
    paymentProviders: toTexts(products.payment_providers),
    wechatCustomRecharge: custom
      ? {
          minAmountCents: numberOr(custom.min_amount_cents, 0),
          maxAmountCents: numberOr(custom.max_amount_cents, 0),
          stepAmountCents: numberOr(custom.step_amount_cents, 1),
        }
      : null,
  }
}

/**
 * A status other than 'paid', 'canceled' or 'failed' reads as 'pending', so an unknown one doesn't
 * count as paid.
 */
export function parseCreditOrder(value: unknown): CreditOrder {
  const order = toRecord(value)
  return {
    id: toText(order.id),
    packageId: toText(order.package_id),
    packageName: toText(order.package_name),
    credits: numberOr(order.credits, 0),
    benefitCodes: toTexts(order.benefit_codes),
    amountCents: numberOr(order.amount_cents, 0),
    currency: parseCurrency(order.currency),
    status: readEnum(order, ['paid', 'canceled', 'failed'], 'status') ?? 'pending',
    provider: toText(order.provider),
    checkoutUrl: readString(order, 'checkout_url') ?? null,
    expiresAt: readString(order, 'expires_at') ?? null,
    paidAt: readString(order, 'paid_at') ?? null,
  }
}

function parseBillingPackage(value: unknown): BillingPackage {
  const offer = toRecord(value)
  // The 0 only marks a missing price: 990 stays 990, while 0 or less becomes null, so that no
  // package seems free.
  const stripePriceCents = numberOr(offer.stripe_price_cents, 0)
  return {
    id: toText(offer.id),
    name: toText(offer.name),
    credits: numberOr(offer.credits, 0),
    priceCents: numberOr(offer.price_cents, 0),
    stripePriceCents: stripePriceCents > 0 ? stripePriceCents : null,
    stripeCurrency: parseCurrency(offer.stripe_currency),
    currency: 'CNY',
    description: toText(offer.description),
    benefitCodes: toTexts(offer.benefit_codes),
  }
}

/**
 * The match is exact: 'usd' or a missing currency gives 'CNY'.
 */
const parseCurrency = (value: unknown): Currency => (value === 'USD' ? 'USD' : 'CNY')
