import { useEffect } from 'react'
import { useI18n } from '../foundation/texts/i18n'
import { useAuth } from '../library/account/account-context'
import { syncAnalyticsIdentity } from '../library/analytics/analytics'
import '../library/appear-late.css'
import { useInterfaceParts } from '../library/interface-parts'
import { WorkspaceApp } from './navigation/workspace-app'

/** Waits until it is known who is signed in. */
export function AppContent() {
  const { t } = useI18n()
  const { state } = useAuth()
  const { SignInDialog, CreditRechargeHost } = useInterfaceParts()
  const user = state.status === 'authenticated' ? state.user : null
  const userId = user?.id ?? null
  const { status } = state

  useEffect(() => {
    if (status === 'authenticated' || status === 'anonymous') syncAnalyticsIdentity(userId)
  }, [status, userId])

  if (status === 'bootstrapping') {
    return (
      <main className="grid h-full place-content-center">
        <p role="status" className="appear-late text-fg-secondary">
          {t('auth.checking')}
        </p>
      </main>
    )
  }
  return (
    <>
      <WorkspaceApp key={userId ?? 'anonymous'} user={user} />
      <SignInDialog />
      <CreditRechargeHost />
    </>
  )
}
