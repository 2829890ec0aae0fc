/*
 * Shows one dialog with three views: the tabs for login and registration, the sign-in by phone,
 * and the password recovery. The hooks that hold the login, the registration and the four requests
 * are called here, above the forms, so a change of view or tab doesn't discard them when a form
 * unmounts. The dialog reads from the account context whether it is open, and compares that with
 * the last render to reset itself. Errors are cleared on each change of view, and one busy flag is
 * shared by the forms under the tabs.
 */
import { useState } from 'react'
import { Button, Tabs, TabsContent, TabsList, TabsTrigger } from '../../foundation/controls'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { useAuth } from '../../library/account/account-context'
import { useFormRequest } from '../use-form-request'
import { isPhoneAuthenticationAvailable } from '../verification/verification-rules'
import { EmailRegisterForm } from './email-register-form'
import { ForgotPasswordForm } from './forgot-password-form'
import { LoginForm } from './login-form'
import { PhoneLoginForm } from './phone-login-form'
import { useLogin } from './use-login'
import { useRegistration } from './use-registration'

type View = 'tabs' | 'phone' | 'recovery'

/** Signs in, registers and recovers a password. A sign-in closes it through the account, so that what waits for one goes on. */
export function AuthDialog() {
  const { t, locale } = useI18n()
  const { dialogOpen, closeDialog, state, validate } = useAuth()
  const [tab, setTab] = useState('login')
  const [view, setView] = useState<View>('tabs')
  const login = useLogin()
  const registration = useRegistration()
  const phoneLogin = useFormRequest('Phone authentication request failed.', 'common.errors.authenticationFailed')
  const recovery = useFormRequest('Password recovery failed.')
  const requests = [login.request, registration.request, phoneLogin, recovery]
  // One running request holds the whole dialog: it blocks closing and is passed to both tab forms.
  const busy = requests.some((request) => request.busy)
  const offersPhone = isPhoneAuthenticationAvailable(locale)

  function show(next: View) {
    setView(next)
    for (const request of requests) request.setError(null)
  }
  // The earlier value is kept in state so that opening and closing can be noticed during render.
  // React then renders again before it shows anything, and the old view never flashes up, as it
  // could with an effect.
  const [wasOpen, setWasOpen] = useState(dialogOpen)
  if (dialogOpen !== wasOpen) {
    setWasOpen(dialogOpen)
    // A newcomer has an account by now, and must not be asked to make another.
    if (state.status === 'authenticated') setTab('login')
  }
  // Each opening starts at the tabs. The second case arises when the locale changes to one without
  // phone sign-in while that view is on screen. Neither can loop: after the update wasOpen equals
  // dialogOpen and the view is 'tabs'.
  if ((dialogOpen && !wasOpen) || (view === 'phone' && !offersPhone)) show('tabs')

  function changeTab(next: string) {
    setTab(next)
    // Only these two need clearing, since the phone and recovery forms are not on screen together
    // with the tabs.
    login.request.setError(null)
    registration.clearFailures()
  }

  const { identifier } = login.draft
  // The phone view shares its title and description with the tabs; only recovery has its own.
  const texts = view === 'recovery' ? 'auth.passwordRecovery' : 'auth'
  // Escape or a click outside ends up in onOpenChange, which does nothing while a request runs.
  // Recovery starts with the login identifier only if that contains an @, because a user name is
  // no use as an address there.
  return (
    <Dialog open={dialogOpen} onOpenChange={() => busy || closeDialog()}>
      <DialogContent className="max-w-105">
        <DialogHeader>
          <DialogTitle>{t(`${texts}.title`)}</DialogTitle>
          <DialogDescription>{t(`${texts}.description`)}</DialogDescription>
        </DialogHeader>
        {state.status === 'verification_unavailable' && (
          <div role="status" className="flex items-center justify-between gap-3 rounded-md bg-warn-light px-3 py-2 text-fg-warn">
            {t('auth.verificationUnavailable')}
            <Button variant="secondary" size="sm" onClick={() => void validate()}>
              {t('auth.retry')}
            </Button>
          </div>
        )}
        {view === 'recovery' && (
          <ForgotPasswordForm
            initialEmail={identifier.includes('@') ? identifier : ''}
            request={recovery}
            onBack={() => show('tabs')}
            onComplete={closeDialog}
          />
        )}
        {view === 'phone' && <PhoneLoginForm request={phoneLogin} onBack={() => show('tabs')} />}
        {view === 'tabs' && (
          <Tabs value={tab} onValueChange={changeTab} className="grid gap-4">
            <TabsList className="w-full *:flex-1 *:justify-center">
              <TabsTrigger value="login">{t('auth.login.tab')}</TabsTrigger>
              <TabsTrigger value="register">{t('auth.register.tab')}</TabsTrigger>
            </TabsList>
            <TabsContent value="login" tabIndex={-1}>
              <LoginForm
                login={login}
                busy={busy}
                onForgotPassword={() => show('recovery')}
                onUsePhone={offersPhone ? () => show('phone') : undefined}
              />
            </TabsContent>
            <TabsContent value="register" tabIndex={-1}>
              <EmailRegisterForm registration={registration} busy={busy} />
            </TabsContent>
          </Tabs>
        )}
      </DialogContent>
    </Dialog>
  )
}
