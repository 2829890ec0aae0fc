/*
 * Signs in with a phone number and a code sent to it. The address proof holds both, and verified
 * stays falsy until they can be submitted. The request comes from the parent, which thereby knows
 * when it is busy.
 */
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { useAuth } from '../../library/account/account-context'
import { FailureNotice, Form } from '../form-parts'
import type { FormRequest } from '../use-form-request'
import { PhoneVerificationFields } from '../verification/phone-verification-fields'
import { useAddressProof } from '../verification/use-address-proof'

export function PhoneLoginForm({ request, onBack }: { request: FormRequest; onBack: () => void }) {
  const { t } = useI18n()
  const { requestPhoneLoginCode, loginWithPhone } = useAuth()
  const proof = useAddressProof()
  const { address: phoneNumber, verified } = proof
  // Submitting does nothing without a verified proof. There is no completion callback, unlike in
  // password recovery, because a successful sign-in closes the dialog through the account.
  return (
    <Form onSubmit={() => void (verified && request.run(() => loginWithPhone({ phoneNumber, ...verified })))}>
      <PhoneVerificationFields proof={proof} disabled={request.busy} requestCode={requestPhoneLoginCode} />
      <p className="text-xs text-fg-muted">{t('auth.login.phoneAutoRegisterHint')}</p>
      <Button type="button" variant="secondary" disabled={request.busy} onClick={onBack}>
        {t('auth.login.passwordMethod')}
      </Button>
      <Button type="submit" size="lg" loading={request.busy} disabled={!verified}>
        {t('auth.login.phoneSubmit')}
      </Button>
      <FailureNotice>{request.error}</FailureNotice>
    </Form>
  )
}
