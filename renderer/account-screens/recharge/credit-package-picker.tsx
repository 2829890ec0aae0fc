/*
 * Lets the user pick a payment method and then a package or an amount of their own. The provider
 * is held by the parent, while the picker remembers only the last selection, which it needs to
 * place the spinner and the error beside the control that caused them. Both ways of buying go
 * through confirm, so each purchase records its selection first and then reaches the parent with
 * the current provider.
 */
import { CreditCard, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { BillingProducts, BillingSelection, PaymentProvider } from '#bridge/billing'
import { Button, Segment, Segments } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { FailureNotice } from '../form-parts'
import { CreditContactDialog } from './credit-contact-dialog'
import { CustomCreditRecharge } from './custom-credit-recharge'
import { packageColumns } from './package-rules'
import { PackageTable, type Pricing } from './package-table'
import { WeChatPayMark } from './wechat-pay'

interface CreditPackagePickerProps {
  /**
   * Undefined until the products have loaded. The picker then works with no packages and no
   * accepted providers.
   */
  products: BillingProducts | undefined
  loading: boolean
  pricing: Pricing
  provider: PaymentProvider
  submitting: boolean
  /**
   * Already localized text. It may come from loading the products as well as from creating an
   * order.
   */
  error: string | null
  onProviderChange: (provider: PaymentProvider) => void
  onConfirm: (selection: BillingSelection, provider: PaymentProvider) => void
  onRetry: () => void
}

const KEYS = 'account.credits.recharge'

export function CreditPackagePicker({ products, provider, submitting, error, ...props }: CreditPackagePickerProps) {
  const { t } = useI18n()
  /** Stays after a failure, so that the error keeps its place. */
  const [lastChoice, setLastChoice] = useState<BillingSelection>()
  // While this is empty, no provider counts as accepted, so the refresh button is offered even
  // without an error.
  const accepted = products?.paymentProviders ?? []
  const isAccepted = accepted.includes(provider)
  // Holds false, undefined or the limits themselves, so the test in the markup both guards the
  // custom form and narrows the type for it. Stripe never shows the form.
  const customLimits = provider === 'wechatpay' && products?.wechatCustomRecharge
  // A custom amount is the object built below, as in { customAmountCents: 500 }, and that sets it
  // apart from a package selection. When true, the error appears at the custom form, otherwise
  // under the table. Switching to Stripe removes the form, and the error then moves under the
  // table instead of vanishing with it.
  const isCustom = Boolean(customLimits) && typeof lastChoice === 'object'

  function confirm(selection: BillingSelection) {
    setLastChoice(selection)
    props.onConfirm(selection, provider)
  }

  // Home and End jump to the first and the last method, so these handlers have to change if the
  // segments are reordered. In onValueChange, whatever isn't stripe counts as wechatpay, which
  // keeps the value within the two providers.
  return (
    <>
      <div className="flex min-h-10 flex-none flex-wrap items-center gap-4">
        <Segments
          aria-label={t(`${KEYS}.paymentMethod`)}
          orientation={undefined}
          value={provider}
          disabled={submitting}
          onValueChange={(value) => props.onProviderChange(value === 'stripe' ? value : 'wechatpay')}
          onKeyDown={({ key }) => (key === 'Home' || key === 'End') && props.onProviderChange(key === 'End' ? 'stripe' : 'wechatpay')}
        >
          <Segment value="wechatpay">
            <span aria-hidden>
              <WeChatPayMark className="size-4" />
            </span>
            {t(`${KEYS}.checkout.wechatpay`)}
          </Segment>
          <Segment value="stripe">
            <CreditCard />
            {t(`${KEYS}.checkout.stripe`)}
          </Segment>
        </Segments>
        <p className="sr-only">{t(`${KEYS}.checkout.sameCredits`)}</p>
        {customLimits && (
          <CustomCreditRecharge
            limits={customLimits}
            creditsPerCny={products.creditsPerCny}
            disabled={submitting || !isAccepted}
            submitting={submitting && isCustom}
            error={isCustom ? error : null}
            onConfirm={(customAmountCents) => confirm({ customAmountCents })}
          />
        )}
        <div className="ml-auto flex gap-2">
          <CreditContactDialog />
          {(error || !isAccepted) && (
            <Button variant="secondary" iconLeft={<RefreshCw />} disabled={submitting} onClick={props.onRetry}>
              {t(`${KEYS}.refreshMethods`)}
            </Button>
          )}
        </div>
      </div>
      <PackageTable
        columns={packageColumns(products?.packages ?? [], provider, accepted)}
        loading={props.loading}
        pricing={props.pricing}
        submitting={submitting}
        lastChoice={lastChoice}
        onPurchase={confirm}
      />
      <FailureNotice className="flex-none">{!isCustom && error}</FailureNotice>
    </>
  )
}
