import { request } from './method'

export type PaymentProvider = 'wechatpay' | 'stripe'
export type Currency = 'CNY' | 'USD'

export interface CreditTransaction {
  id: string
  kind: 'grant' | 'consume' | 'refund'
  /** Such as "image_generation". */
  generationKind?: string
  generationOperation: string | null
  amountCredits: number
  balanceAfter: number
  reason: string
  generationTaskId: string | null
  projectId: string | null
  createdAt: string
}

export interface CreditTransactionPage {
  transactions: CreditTransaction[]
  total: number
}

export interface BillingPackage {
  id: string
  name: string
  credits: number
  /** The price with WeChat Pay, in fen. */
  priceCents: number
  /** Null where Stripe doesn't sell the package. */
  stripePriceCents: number | null
  stripeCurrency: Currency
  currency: 'CNY'
  description: string
  benefitCodes: string[]
}

/** In fen. */
export interface CustomRechargeLimits {
  minAmountCents: number
  maxAmountCents: number
  stepAmountCents: number
}

export interface BillingProducts {
  packages: BillingPackage[]
  creditsPerCny: number
  paymentProviders: string[]
  wechatCustomRecharge: CustomRechargeLimits | null
}

export interface CreditOrder {
  id: string
  packageId: string
  packageName: string
  credits: number
  benefitCodes: string[]
  amountCents: number
  currency: Currency
  status: 'pending' | 'paid' | 'canceled' | 'failed'
  provider: string
  checkoutUrl: string | null
  expiresAt: string | null
  paidAt: string | null
}

export interface BillingCheckout {
  order: CreditOrder
  checkoutUrl: string
  balanceCredits: number | null
}

/** The id of a package, or an amount in fen. */
export type BillingSelection = string | { customAmountCents: number }

/** A balance is in credits, and null when the service names none. */
export const billing = {
  getBillingBalance: request<() => Promise<number | null>>(),
  getBillingTransactions: request<(limit?: number, offset?: number) => Promise<CreditTransactionPage>>(),
  getBillingProducts: request<() => Promise<BillingProducts>>(),
  createBillingCheckout: request<(selection: BillingSelection, provider?: PaymentProvider) => Promise<BillingCheckout>>(),
  /** Shows the payment page of a pending Stripe order. Only the order tells whether it was paid. */
  openBillingCheckout: request<(orderId: string) => Promise<void>>(),
  getBillingOrder: request<(orderId: string) => Promise<CreditOrder>>(),
}
