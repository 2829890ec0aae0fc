import { toIntlLocale } from '../../foundation/texts/locale'
import type { Locale } from '../../foundation/texts/text-tree'

const LOW_BELOW = 10
/** From here on the rail has no room for the whole number. */
const COMPACT_FROM = 10_000

export type CreditLevel = 'fine' | 'low' | 'empty'

/** An account without a balance lacks nothing that could be bought. */
export function creditLevel(balance: number | null | undefined): CreditLevel {
  if (typeof balance !== 'number' || balance >= LOW_BELOW) return 'fine'
  return balance > 0 ? 'low' : 'empty'
}

export function formatCredits(balance: number | null | undefined, locale: Locale): { exact: string; short: string } {
  if (typeof balance !== 'number') return { exact: '—', short: '—' }
  const tag = toIntlLocale(locale)
  const exact = new Intl.NumberFormat(tag).format(balance)
  const compact = new Intl.NumberFormat(tag, { notation: 'compact', maximumSignificantDigits: 2 })
  return { exact, short: Math.abs(balance) < COMPACT_FROM ? exact : compact.format(balance) }
}
