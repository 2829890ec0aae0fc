import type { BillingPackage, CustomRechargeLimits, PaymentProvider } from '#bridge/billing'
import type { PackageMedia } from './package-models'

export const MAX_COLLAPSED_ROWS = 4

const BUSINESS_BENEFITS = new Set([
  'workflow_consultation',
  'team_training_1',
  'dedicated_service',
  'priority_escalation',
  'team_training_3',
  'workflow_delivery',
])
const TONES = ['matte', 'green', 'blue', 'purple', 'red', 'gold'] as const
const NEVER_SOLD_BY_CARD = 'test_001'

export function packageAudience({ benefitCodes }: BillingPackage): 'business' | 'personal' {
  return benefitCodes.some((code) => BUSINESS_BENEFITS.has(code)) ? 'business' : 'personal'
}

export type PackageColumn = ReturnType<typeof packageColumns>[number]

/** The price is the provider's. The order isn't, so that the columns stay where they are when the provider changes. */
export function packageColumns(packages: BillingPackage[], provider: PaymentProvider, accepted: string[]) {
  const byCard = provider === 'stripe'
  return packages
    .toSorted((first, second) => first.priceCents - second.priceCents)
    .map((offer, index) => {
      const cents = byCard ? offer.stripePriceCents : offer.priceCents
      return {
        offer,
        tone: TONES[index] ?? 'gold',
        cents,
        currency: byCard ? offer.stripeCurrency : offer.currency,
        canBuy: accepted.includes(provider) && cents !== null && cents > 0 && !(byCard && offer.id === NEVER_SOLD_BY_CARD),
      }
    })
}

/** The currency and the amount, which are set in different sizes. */
export function splitPrice(price: string): [currency: string, amount: string] {
  const [, currency = '', amount = price] = /^([^\d+-]*)([+-]?\d.*)$/.exec(price) ?? []
  return [currency.trim(), amount]
}

/** Shares the rows that there is room for; videos get the odd one. */
export function collapsedModelRows(room: number, counts: Record<PackageMedia, number>): Record<PackageMedia, number> {
  const [maxVideo, maxImage] = [Math.min(MAX_COLLAPSED_ROWS, counts.video), Math.min(MAX_COLLAPSED_ROWS, counts.image)]
  const total = Math.max(0, Math.min(room, maxVideo + maxImage))
  const video = Math.min(maxVideo, Math.max(Math.ceil(total / 2), total - maxImage))
  return { video, image: total - video }
}

/** The user types whole yuan; the answer is in fen. Null for what can't be bought. */
export function readCustomAmount(text: string, { minAmountCents, maxAmountCents, stepAmountCents }: CustomRechargeLimits): number | null {
  // Chinese and Japanese input may write wide digits.
  const digits = text.normalize('NFKC')
  const cents = /^\d+$/.test(digits) ? Number(digits) * 100 : NaN
  return Number.isSafeInteger(cents) && cents >= minAmountCents && cents <= maxAmountCents && cents % stepAmountCents === 0 ? cents : null
}
