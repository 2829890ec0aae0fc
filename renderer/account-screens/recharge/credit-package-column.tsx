/*
 * Draws one package of the table in two parts: a header with name, credits, price and purchase
 * button, and a card with the estimates and benefits. The header decides nothing about
 * availability; it shows what the column says through cents and canBuy, and reports a click to its
 * caller. Both parts use packageAudience for their wording, so the badge and the benefits heading
 * agree on whom a package is for.
 */
import { Check, Zap } from 'lucide-react'
import type { ReactNode } from 'react'
import type { BillingPackage } from '#bridge/billing'
import { Badge, Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { benefitName, findPackageText, formatBillingMoney, formatCredits } from '../service-texts'
import { type PackageColumn, packageAudience, splitPrice } from './package-rules'

const KEYS = 'account.credits.recharge'

interface CreditPackageHeaderProps {
  /**
   * cents is null when there is no price to show, while canBuy governs the button and its label.
   */
  column: PackageColumn
  /**
   * disabled blocks the button for reasons outside the column, and loading shows the spinner on
   * it.
   */
  disabled: boolean
  loading: boolean
  onPurchase: () => void
}

export function CreditPackageHeader({
  column: { offer, cents, currency, canBuy },
  disabled,
  loading,
  onPurchase,
}: CreditPackageHeaderProps) {
  const { t, locale } = useI18n()
  const name = findPackageText(offer.id, 'name', locale) ?? offer.name
  const credits = formatCredits(offer.credits, locale)
  // With no price, the unavailable message takes its place, in the small text style and in the
  // button's spoken label too.
  const price = cents === null ? t(`${KEYS}.packageUnavailable`) : formatBillingMoney(cents, currency, locale)
  // The two pieces are drawn in different sizes, the sign smaller than the amount.
  const [sign, amount] = splitPrice(price)
  const label = t(canBuy ? `${KEYS}.checkout.purchase` : `${KEYS}.checkout.unavailable`)
  // The visible label is the same on each package that can be bought, so the button's aria-label
  // adds name and price to tell the columns apart for a screen reader.
  return (
    <div className="grid grid-cols-1 gap-3 p-4">
      <div className="flex items-center justify-between gap-2">
        <h3 title={name} className="truncate text-base font-semibold">
          {name}
        </h3>
        <Badge>{findPackageText(offer.id, 'badge', locale) ?? t(`${KEYS}.catalog.${packageAudience(offer)}`)}</Badge>
      </div>
      <div className="flex items-baseline justify-between gap-2 font-semibold tabular-nums">
        <p className="flex items-center gap-1.5 text-xl">
          <Zap size={18} fill="currentColor" className="text-brand" />
          {credits} <span className="sr-only">{t(`${KEYS}.creditsUnit`)}</span>
        </p>
        <p className={cents === null ? 'text-xs text-fg-muted' : 'text-xl'}>
          <span className="mr-1 text-xs text-fg-secondary">{sign}</span>
          {amount}
        </p>
      </div>
      <Button size="lg" aria-label={[name, label, price].join(' · ')} disabled={disabled || !canBuy} loading={loading} onClick={onPurchase}>
        {label}
      </Button>
    </div>
  )
}

/** The children are its estimates. */
export function CreditPackageCard({ offer, children }: { offer: BillingPackage; children: ReactNode }) {
  const { t, locale } = useI18n()
  // These names also serve as React keys in the list, so two codes of one package mustn't
  // translate to the same name.
  const benefits = offer.benefitCodes.map((code) => benefitName(code, locale))
  // A package without benefit codes shows the starter benefit instead of an empty list under the
  // heading.
  return (
    <div className="grid grid-cols-1 gap-4 p-4">
      {children}
      <section className="grid gap-2">
        <h4 className="text-xs font-semibold text-fg-muted">{t(`${KEYS}.catalog.${packageAudience(offer)}Support`)}</h4>
        <ul className="grid gap-2 text-fg-secondary">
          {(benefits.length > 0 ? benefits : [t(`${KEYS}.catalog.starterBenefit`)]).map((benefit) => (
            <li key={benefit} className="flex gap-2">
              <Check size={14} className="mt-0.5 flex-none text-fg-brand" />
              {benefit}
            </li>
          ))}
        </ul>
      </section>
    </div>
  )
}
