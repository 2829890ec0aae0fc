/*
 * Recovers a password in one form: the user proves an email address with a code and chooses a new
 * password. The proof and the new password are held here, while the request belongs to the parent,
 * which can thus see that it is running. Submitting runs recover through that request, and success
 * ends in a toast and onComplete.
 */
import { useState } from 'react'
import { Button } from '../../foundation/controls'
import { DialogFooter } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { useAuth } from '../../library/account/account-context'
import { FailureNotice, Form } from '../form-parts'
import type { FormRequest } from '../use-form-request'
import { EmailProofFields } from '../verification/email-verification-fields'
import { isNewPasswordReady, NewPasswordFields, NO_NEW_PASSWORD } from '../verification/new-password-fields'
import { useAddressProof } from '../verification/use-address-proof'

interface ForgotPasswordFormProps {
  initialEmail: string
  request: FormRequest
  onBack: () => void
  onComplete: () => void
}

export function ForgotPasswordForm({ initialEmail, request, onBack, onComplete }: ForgotPasswordFormProps) {
  const { t } = useI18n()
  const { requestPasswordRecoveryCode, recoverPassword } = useAuth()
  const proof = useAddressProof(initialEmail, () => request.setError(null))
  const [newPassword, setNewPassword] = useState(NO_NEW_PASSWORD)
  // False until the address is verified and the new password is ready. It is then the complete
  // input apart from the address, and its truthiness also enables the submit button.
  const input = proof.verified && isNewPasswordReady(newPassword) && { ...proof.verified, newPassword: newPassword.password }

  async function recover() {
    if (!input) return
    // The order matters: if this rejects, neither the toast nor onComplete is reached, and the
    // form stays with what was entered.
    await recoverPassword({ email: proof.address, ...input })
    appToast.success(t('auth.passwordRecovery.success'))
    onComplete()
  }

  return (
    <Form onSubmit={() => void request.run(recover)}>
      <EmailProofFields proof={proof} disabled={request.busy} requestCode={requestPasswordRecoveryCode} />
      <NewPasswordFields
        value={newPassword}
        disabled={request.busy}
        onChange={(value) => {
          // A failure belongs to the password that was sent, so it goes away as soon as that
          // changes.
          setNewPassword(value)
          request.setError(null)
        }}
      />
      <FailureNotice>{request.error}</FailureNotice>
      <DialogFooter>
        <Button type="button" variant="secondary" disabled={request.busy} onClick={onBack}>
          {t('auth.passwordRecovery.backToLogin')}
        </Button>
        <Button type="submit" loading={request.busy} disabled={!input}>
          {t('account.passwordReset.action')}
        </Button>
      </DialogFooter>
    </Form>
  )
}
