import { type ReactNode, useState } from 'react'
import { Button } from '../../foundation/controls'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { useAuth } from '../../library/account/account-context'
import { FailureNotice } from '../form-parts'
import { useFormRequest } from '../use-form-request'
import { EmailProofFields } from '../verification/email-verification-fields'
import { isNewPasswordReady, NewPasswordFields, NO_NEW_PASSWORD } from '../verification/new-password-fields'
import { PhoneVerificationFields } from '../verification/phone-verification-fields'
import { useAddressProof } from '../verification/use-address-proof'

/** These dialogs exist only while they are open, so each opening starts empty. */
export function AccountBindingDialog({ kind, onClose }: { kind: 'email' | 'phone'; onClose: () => void }) {
  const { t } = useI18n()
  const { requestEmailBindingCode, requestPhoneBindingCode, bindEmail, bindPhone } = useAuth()
  const proof = useAddressProof()
  const { busy, error, run } = useFormRequest('Account identity binding failed.')
  const texts = kind === 'email' ? 'account.emailBinding' : 'account.phone'

  async function bind() {
    const { address, verified } = proof
    if (!verified) return
    await (kind === 'email' ? bindEmail({ email: address, ...verified }) : bindPhone({ phoneNumber: address, ...verified }))
    onClose()
  }

  return (
    <Frame title={t(`${texts}.bindTitle`)} description={t(`${texts}.description`)} onClose={() => busy || onClose()}>
      {kind === 'email' ? (
        <EmailProofFields proof={proof} disabled={busy} requestCode={requestEmailBindingCode} />
      ) : (
        <PhoneVerificationFields proof={proof} disabled={busy} requestCode={requestPhoneBindingCode} />
      )}
      <FailureNotice>{error}</FailureNotice>
      <Button size="lg" loading={busy} disabled={!proof.verified} onClick={() => void run(bind)}>
        {t(`${texts}.bindAction`)}
      </Button>
    </Frame>
  )
}

/** The code to the account's address stands for the old password. */
export function AccountPasswordResetDialog({ email, onClose }: { email: string; onClose: () => void }) {
  const { t } = useI18n()
  const { requestPasswordResetCode, resetPassword } = useAuth()
  const proof = useAddressProof(email)
  const [newPassword, setNewPassword] = useState(NO_NEW_PASSWORD)
  const { busy, error, run } = useFormRequest('Account password reset failed.')
  const input = proof.verified && isNewPasswordReady(newPassword) && { ...proof.verified, newPassword: newPassword.password }
  return (
    <Frame title={t('account.passwordReset.title')} description={t('account.passwordReset.description')} onClose={() => busy || onClose()}>
      <EmailProofFields proof={proof} disabled={busy} emailReadOnly requestCode={() => requestPasswordResetCode()} />
      <NewPasswordFields value={newPassword} disabled={busy} onChange={setNewPassword} />
      <FailureNotice>{error}</FailureNotice>
      <DialogFooter>
        <Button loading={busy} disabled={!input} onClick={() => void (input && run(() => resetPassword(input).then(onClose)))}>
          {t('account.passwordReset.action')}
        </Button>
      </DialogFooter>
    </Frame>
  )
}

function Frame({
  title,
  description,
  onClose,
  children,
}: {
  title: string
  description: string
  onClose: () => void
  children: ReactNode
}) {
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        {children}
      </DialogContent>
    </Dialog>
  )
}
