import type { CloudPricingDetails } from '#schema/generation/cloud-account'
import { FULL_PAY_RATE_BPS } from '#schema/generation/credit-pricing'
import { Badge } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'

export type PriceDetails = { [Name in 'discount' | 'pricingState']?: CloudPricingDetails[Name] | undefined }

export function CloudDiscountBadge({ discount, pricingState }: PriceDetails) {
  const { t, locale } = useI18n()
  if (pricingState === 'base_price' || pricingState === 'disabled') {
    const notice = t(pricingState === 'disabled' ? 'cloudPricing.disabledNotice' : 'cloudPricing.basePriceNotice')
    return <Badge title={notice}>{t('cloudPricing.basePrice')}</Badge>
  }
  if (!discount || discount.payRateBps >= FULL_PAY_RATE_BPS) return null
  // Chinese names the tenths that are paid, not the share that is saved.
  const amount = locale === 'zh' ? discount.payRateBps / 1000 : (FULL_PAY_RATE_BPS - discount.payRateBps) / 100
  const title = [discount.name, pricingState === 'snapshot' && t('cloudPricing.snapshotNotice')].filter(Boolean).join(' · ')
  return (
    <Badge tone="warn" title={title}>
      {interpolateMessage(t('cloudPricing.discount'), { amount })}
    </Badge>
  )
}
