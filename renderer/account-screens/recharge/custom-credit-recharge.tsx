/*
 * Lets the user buy credits for an amount they type, in a popover beside a short note on the
 * minimum. The typed text is the only state: amount, error, credits to receive and button label
 * are derived from it on each render by `readCustomAmount`. Input is in yuan, while limits and the
 * confirmed amount are in fen, so the factor of 100 matters at every border.
 */
import { useState } from 'react'
import type { CustomRechargeLimits } from '#bridge/billing'
import { Button, Credits, Field, Input } from '../../foundation/controls'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { FailureNotice, Form } from '../form-parts'
import { formatBillingMoney, formatCredits } from '../service-texts'
import { readCustomAmount } from './package-rules'

interface CustomCreditRechargeProps {
  limits: CustomRechargeLimits
  creditsPerCny: number
  /**
   * Blocks the trigger, the input and the button, and is checked once more in the submit handler,
   * which a form can reach without a click.
   */
  disabled: boolean
  /**
   * Only reaches the button's `loading`. The submit handler looks at `disabled` alone, so the
   * caller sets both while an order is being made.
   */
  submitting: boolean
  error: string | null
  /** In fen. */
  onConfirm: (amountCents: number) => void
}

const KEYS = 'account.credits.recharge.custom'

export function CustomCreditRecharge({ limits, creditsPerCny, disabled, submitting, error, onConfirm }: CustomCreditRechargeProps) {
  const { t, locale } = useI18n()
  // Held outside the popover, so the typed text is still there when it is closed and opened again.
  const [text, setText] = useState('')
  // Null blocks the payment and shows a dash. Typing 50 gives 5000 fen if the limits allow it, and
  // at 10 credits per yuan the form shows 5000 / 100 * 10 = 500 credits.
  const cents = readCustomAmount(text, limits)
  // An empty field is not an error yet, though it can't be submitted either.
  const isInvalid = text !== '' && cents === null
  const money = (amountCents: number) => formatBillingMoney(amountCents, 'CNY', locale)
  // A bare number without a currency sign: 1000 fen are shown as 10.
  const yuan = (amountCents: number) => formatCredits(amountCents / 100, locale)
  const range = interpolateMessage(t(`${KEYS}.range`), { min: yuan(limits.minAmountCents), max: yuan(limits.maxAmountCents) })
  return (
    <div role="group" aria-label={t(`${KEYS}.entryTitle`)} className="flex items-center gap-3">
      <Popover>
        <PopoverTrigger asChild>
          <Button variant="secondary" size="lg" disabled={disabled}>
            {t(`${KEYS}.action`)}
          </Button>
        </PopoverTrigger>
        <PopoverContent
          align="end"
          sideOffset={12}
          collisionPadding={16}
          aria-label={t(`${KEYS}.title`)}
          className="max-h-(--radix-popover-content-available-height) w-80 max-w-[calc(100vw-2rem)] overflow-y-auto"
        >
          <Form onSubmit={() => cents !== null && !disabled && onConfirm(cents)}>
            <header className="grid gap-1">
              <h3 className="text-base font-semibold">{t(`${KEYS}.title`)}</h3>
              <p className="text-fg-secondary">
                {interpolateMessage(t(`${KEYS}.description`), { rate: formatCredits(creditsPerCny, locale) })}
              </p>
            </header>
            <Field label={t(`${KEYS}.amount`)} hint={range} error={isInvalid && range}>
              <Input
                inputMode="numeric"
                autoComplete="off"
                placeholder={t(`${KEYS}.placeholder`)}
                value={text}
                disabled={disabled}
                onChange={({ target }) => setText(target.value)}
              />
            </Field>
            <p aria-live="polite" className="flex items-center justify-between text-fg-secondary">
              {t(`${KEYS}.receive`)}
              <Credits className="text-sm">
                {cents === null ? '—' : formatCredits((cents / 100) * creditsPerCny, locale)} {t('account.credits.recharge.creditsUnit')}
              </Credits>
            </p>
            <FailureNotice>{error}</FailureNotice>
            <Button type="submit" size="lg" loading={submitting} disabled={disabled || cents === null}>
              {cents === null ? t(`${KEYS}.pay`) : interpolateMessage(t(`${KEYS}.payAmount`), { amount: money(cents) })}
            </Button>
            <p className="text-xs text-fg-muted">{t(`${KEYS}.benefits`)}</p>
          </Form>
        </PopoverContent>
      </Popover>
      <p className="text-xs text-fg-muted">{interpolateMessage(t(`${KEYS}.entryDescription`), { min: money(limits.minAmountCents) })}</p>
    </div>
  )
}
