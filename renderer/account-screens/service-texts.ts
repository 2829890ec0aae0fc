import { toIntlLocale } from '../foundation/texts/locale'
import { findText } from '../foundation/texts/messages'
import type { Locale } from '../foundation/texts/text-tree'

/** For keys with a part that the service names, such as the id of a package. It may name one that has no text here. */
export function findCreditText(key: string, locale: Locale): string | undefined {
  return findText(`account.credits.${key}`)?.[locale]
}

export function findPackageText(packageId: string, part: 'name' | 'badge', locale: Locale): string | undefined {
  return findCreditText(`recharge.catalog.packages.${packageId}.${part}`, locale)
}

export function benefitName(code: string, locale: Locale): string {
  return findCreditText(`recharge.benefits.${code}`, locale) ?? code.replaceAll('_', ' ')
}

export function formatCredits(credits: number, locale: Locale): string {
  return credits.toLocaleString(toIntlLocale(locale))
}

export function formatBillingMoney(cents: number, currency: string, locale: Locale): string {
  const digits = cents % 100 === 0 ? 0 : 2
  return (cents / 100).toLocaleString(toIntlLocale(locale), {
    style: 'currency',
    currency,
    // Many currencies are written with a dollar sign.
    currencyDisplay: currency === 'USD' ? 'code' : 'symbol',
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  })
}
