import { createContext, type ReactNode, useContext, useEffect, useEffectEvent, useMemo, useState, useSyncExternalStore } from 'react'
import { clearSessionMediaCache } from '../../foundation/media'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { queryClient } from '../query-cache'
import { accountService } from './account-service'
import { type AccountActions, AccountSession, type AccountView } from './account-session'

/** The session is asked about at least this often, and whenever the user comes back to the window. */
const VALIDATION_INTERVAL_MS = 5 * 60_000
const SESSION_ENDED_NOTICE_MS = 15_000

export type AuthContextValue = AccountView & AccountActions

export const AuthContext = createContext<AuthContextValue | null>(null)

export function AuthProvider({ children }: { children: ReactNode }) {
  const [session] = useState(() => new AccountSession({ service: accountService(), forgetContent }))
  const view = useSyncExternalStore(session.subscribe, session.getView)
  const { t } = useI18n()
  // The account's projects leave the screen with its session, which must not look like a loss.
  const tellSessionEnded = useEffectEvent(() =>
    appToast.warning(t('auth.sessionEnded'), {
      duration: SESSION_ENDED_NOTICE_MS,
      action: { label: t('auth.signInAgain'), onClick: session.actions.openDialog },
    }),
  )
  useEffect(() => session.start(() => tellSessionEnded()), [session])

  const signedIn = view.state.status === 'authenticated'
  useEffect(() => {
    if (!signedIn) return
    const validate = () => void session.actions.validate()
    const timer = setInterval(validate, VALIDATION_INTERVAL_MS)
    window.addEventListener('focus', validate)
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', validate)
    }
  }, [session, signedIn])

  const account = useMemo(() => ({ ...view, ...session.actions }), [view, session])
  return <AuthContext value={account}>{children}</AuthContext>
}

export function useAuth(): AuthContextValue {
  const account = useContext(AuthContext)
  if (!account) throw new Error('useAuth must be used inside AuthProvider.')
  return account
}

/** The next account must never see pictures or content of the last one. */
function forgetContent(): void {
  clearSessionMediaCache()
  queryClient.clear()
}
