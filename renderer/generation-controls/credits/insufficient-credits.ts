import type { GenerationMode } from '#schema/generation/media-requests'
import { isOneOf, readPresent } from '#schema/record-reading'
import { readTechnicalErrorCode, readTechnicalErrorMessage } from '../../foundation/errors'
import type { Translate } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { requestCreditRecharge } from '../../library/account/credit-recharge-request'

export function isInsufficientCreditsError(error: unknown): boolean {
  return (
    isOneOf(['INSUFFICIENT_CREDITS', 'PAYMENT_REQUIRED'], readTechnicalErrorCode(error)) ||
    readPresent(error, 'httpStatus', 'status') === 402 ||
    /HTTP\s*402\b/i.test(readTechnicalErrorMessage(error))
  )
}

/** Offers to buy credits when that is what a cloud request lacked. False leaves the error to the caller. */
export function notifyCloudCreditError(error: unknown, mode: GenerationMode | undefined, t: Translate): boolean {
  if (mode !== 'cloud' || !isInsufficientCreditsError(error)) return false
  appToast.error(t('canvas.prompt.errors.insufficientCreditsDescription'), {
    id: 'cloud-insufficient-credits',
    duration: 10_000,
    action: { label: t('account.credits.recharge.goToPayment'), onClick: requestCreditRecharge },
  })
  return true
}
