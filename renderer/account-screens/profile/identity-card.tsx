import { Camera, LogOut } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { AccountUser } from '#bridge/auth'
import { Button } from '../../foundation/controls'
import { EditableWorkspaceTitle } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import type { MessageKey } from '../../foundation/texts/messages'
import { AccountAvatar } from '../../library/account/account-avatar'
import { useAuth } from '../../library/account/account-context'
import { AccountLogoutDialog } from '../../library/account/account-logout-dialog'
import { FailureNotice } from '../form-parts'
import { useFormRequest } from '../use-form-request'
import { isPhoneAuthenticationAvailable } from '../verification/verification-rules'
import { AccountBindingDialog, AccountPasswordResetDialog } from './account-dialogs'

type OpenDialog = 'email' | 'phone' | 'password' | 'logout'

export function IdentityCard({ user }: { user: AccountUser }) {
  const { t, locale } = useI18n()
  const { selectAndUploadAvatar, updateProfile } = useAuth()
  const [dialog, setDialog] = useState<OpenDialog>()
  const [isUploading, setIsUploading] = useState(false)
  const action = useFormRequest('Account action failed.')
  const close = () => setDialog(undefined)
  const opener = (opened: OpenDialog, label: MessageKey) => (
    <Button variant="link" size="sm" className="h-auto" onClick={() => setDialog(opened)}>
      {t(label)}
    </Button>
  )

  async function uploadAvatar() {
    setIsUploading(true)
    await action.run(selectAndUploadAvatar)
    setIsUploading(false)
  }

  async function rename(name: string) {
    if (!(await action.run(() => updateProfile(name)))) throw new Error('The name was not saved.')
  }

  return (
    <section className="grid grid-cols-[auto_minmax(0,1fr)_auto] items-start gap-4">
      <Button
        variant="none"
        aria-label={t('account.avatar.change')}
        aria-busy={isUploading}
        disabled={isUploading}
        className="group relative grid size-16 place-items-center overflow-hidden rounded-full bg-card3"
        onClick={() => void uploadAvatar()}
      >
        <AccountAvatar user={user} size={64} />
        <span className="absolute inset-0 grid place-items-center bg-scrim opacity-0 group-hover:opacity-100 group-focus-visible:opacity-100">
          <Camera size={20} />
        </span>
      </Button>
      <div className="grid grid-cols-1 justify-items-start gap-1">
        <p className="text-xs text-fg-muted">{t('account.displayName')}</p>
        <EditableWorkspaceTitle
          value={user.displayName || user.username || user.email || t('account.unbound')}
          labels={{ edit: t('common.actions.rename'), confirm: t('common.actions.save') }}
          maxLength={80}
          className="max-w-full text-lg font-semibold"
          onRename={rename}
        />
        <ul className="flex flex-wrap gap-x-5 gap-y-1 text-fg-secondary">
          <Identifier label={t('account.username')} value={user.username ?? '-'} />
          <Identifier label={t('account.email')} value={user.email ?? t('account.unbound')}>
            {user.email ? opener('password', 'account.passwordReset.openAction') : opener('email', 'account.emailBinding.bindTitle')}
          </Identifier>
          <Identifier label={t('account.phone.label')} value={user.phoneNumberMasked ?? t('account.unbound')}>
            {!user.phoneBound && isPhoneAuthenticationAvailable(locale) && opener('phone', 'account.phone.bindTitle')}
          </Identifier>
        </ul>
      </div>
      <Button variant="ghost" className="text-fg-danger" iconLeft={<LogOut />} onClick={() => setDialog('logout')}>
        {t('account.logout')}
      </Button>
      <FailureNotice className="col-span-full">{action.error}</FailureNotice>

      <AccountLogoutDialog open={dialog === 'logout'} onOpenChange={close} />
      {(dialog === 'email' || dialog === 'phone') && <AccountBindingDialog kind={dialog} onClose={close} />}
      {dialog === 'password' && user.email && <AccountPasswordResetDialog email={user.email} onClose={close} />}
    </section>
  )
}

function Identifier({ label, value, children }: { label: string; value: string; children?: ReactNode }) {
  return (
    <li className="flex flex-wrap items-center gap-x-2 wrap-anywhere">
      {`${label}: ${value}`}
      {children}
    </li>
  )
}
