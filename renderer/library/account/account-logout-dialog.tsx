import { useEffect, useEffectEvent, useState } from 'react'
import type { RememberedLogins } from '#bridge/auth'
import { Button } from '../../foundation/controls'
import { localizeUserError } from '../../foundation/errors'
import {
  AlertDialog,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { useInterfaceParts } from '../interface-parts'
import { RadioChoiceGroup } from '../radio-choice-group'
import { useAuth } from './account-context'
import { isLoginRemembered } from './remembered-login'

type Preference = 'preserve' | 'forget'

export interface AccountLogoutDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
}

export function AccountLogoutDialog({ open, onOpenChange }: AccountLogoutDialogProps) {
  const { t } = useI18n()
  const [busy, setBusy] = useState(false)
  const close = () => busy || onOpenChange(false)
  return (
    <AlertDialog open={open} onOpenChange={(next) => next || close()}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{t('account.logoutDialog.title')}</AlertDialogTitle>
          <AlertDialogDescription>{t('account.logoutDialog.description')}</AlertDialogDescription>
        </AlertDialogHeader>
        {/* Lives as long as the dialog is open, so that each time begins anew. */}
        <LogoutChoice busy={busy} setBusy={setBusy} onClose={close} onDone={() => onOpenChange(false)} />
      </AlertDialogContent>
    </AlertDialog>
  )
}

interface LogoutChoiceProps {
  busy: boolean
  setBusy: (busy: boolean) => void
  onClose: () => void
  onDone: () => void
}

function LogoutChoice({ busy, setBusy, onClose, onDone }: LogoutChoiceProps) {
  const { t } = useI18n()
  const { state, getRememberedLogin, logout } = useAuth()
  const { saveOpenCanvases } = useInterfaceParts()
  const [preference, setPreference] = useState<Preference>('forget')
  /** Undefined until it is known. */
  const [remembered, setRemembered] = useState<boolean>()
  const [error, setError] = useState<string | null>(null)
  const loading = remembered === undefined

  const decide = useEffectEvent((logins: RememberedLogins) => {
    const isRemembered = state.status === 'authenticated' && isLoginRemembered(logins, state.user)
    setRemembered(isRemembered)
    setPreference(isRemembered ? 'preserve' : 'forget')
  })
  const decideWithoutAnswer = useEffectEvent((failure: unknown) => {
    console.warn('Remembered login state could not be loaded before logout.', failure)
    setRemembered(false)
    setError(t('account.logoutDialog.loadFailed'))
  })
  useEffect(() => {
    let open = true
    getRememberedLogin().then(
      (logins) => open && decide(logins),
      (failure) => open && decideWithoutAnswer(failure),
    )
    return () => {
      open = false
    }
  }, [getRememberedLogin, state])

  /** Undefined while it is being sent. */
  const [unsent, setUnsent] = useState<number>()
  useEffect(() => {
    let open = true
    const tell = (count: number) => open && setUnsent(count)
    saveOpenCanvases()
      .then(() => window.tovan?.sync?.sendUnsent() ?? 0)
      .then(tell, () => tell(0))
    return () => {
      open = false
    }
  }, [saveOpenCanvases])

  async function signOut() {
    setBusy(true)
    setError(null)
    try {
      // The canvas goes with the account's views, and its last edits may still wait.
      await saveOpenCanvases()
      await logout({ forgetRememberedLogin: preference === 'forget' })
      onDone()
    } catch (failure) {
      console.error('Logout failed.', failure)
      setError(localizeUserError(failure, t, 'common.errors.requestFailed'))
    } finally {
      setBusy(false)
    }
  }

  return (
    <>
      <RadioChoiceGroup
        label={t('account.logoutDialog.credentialChoice')}
        value={preference}
        wraps={false}
        valueAttribute="data-logout-preference"
        onChange={setPreference}
        disabled={busy || loading}
        options={[
          {
            value: 'preserve',
            title: t('account.logoutDialog.preserve.title'),
            description: t(
              remembered === false ? 'account.logoutDialog.preserve.unavailable' : 'account.logoutDialog.preserve.description',
            ),
            disabled: !remembered,
          },
          { value: 'forget', title: t('account.logoutDialog.forget.title'), description: t('account.logoutDialog.forget.description') },
        ]}
      />
      {unsent !== 0 && (
        <p role="status" className={unsent === undefined ? 'text-fg-secondary' : 'text-fg-danger'}>
          {t(unsent === undefined ? 'account.logoutDialog.sending' : 'account.logoutDialog.unsent')}
        </p>
      )}
      {error && (
        <p role="alert" className="text-fg-danger">
          {error}
        </p>
      )}
      <AlertDialogFooter>
        <Button variant="secondary" disabled={busy} onClick={onClose}>
          {t('common.actions.cancel')}
        </Button>
        <Button variant="danger" loading={busy} disabled={loading} onClick={() => void signOut()}>
          {t(busy ? 'account.logoutDialog.loggingOut' : 'account.logout')}
        </Button>
      </AlertDialogFooter>
    </>
  )
}
