import type { CloudPricingDetails } from '#schema/generation/cloud-account'
import { isCloudModelDiscounted } from '#schema/generation/credit-pricing'
import { Button, classNames, Credits } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { requestCreditRecharge } from '../../library/account/credit-recharge-request'
import { CloudDiscountBadge } from '../models/cloud-discount-badge'

export interface GenerationCreditCostProps {
  /** Nothing is shown without a price. */
  credits: number | null | undefined
  insufficient?: boolean
  model?: CloudPricingDetails | null | undefined
  /** The list price. */
  originalCredits?: number | null | undefined
}

export function GenerationCreditCost({ credits, insufficient = false, model, originalCredits }: GenerationCreditCostProps) {
  const { t } = useI18n()
  if (credits === null || credits === undefined) return null
  return (
    <Credits
      title={`${t('canvas.prompt.credits.estimated')} ${credits}`}
      className={classNames('flex-none', insufficient ? 'text-fg-danger' : isCloudModelDiscounted(model) && 'text-fg-warn')}
    >
      <CloudDiscountBadge discount={model?.discount} pricingState={model?.pricingState} />
      {(originalCredits ?? 0) > credits && <s className="font-regular text-fg-muted">{originalCredits}</s>}
      {credits}
    </Credits>
  )
}

/** For when the balance doesn't cover a price. */
export function CreditRechargeButton() {
  const { t } = useI18n()
  return (
    <Button type="button" variant="secondary" size="sm" onClick={requestCreditRecharge}>
      {t('appShell.credits.recharge')}
    </Button>
  )
}
