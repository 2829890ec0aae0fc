/*
 * Shows a late waiting line while the sign-in state is being found out, then the workspace with
 * the sign-in and recharge dialogs beside it. WorkspaceApp is keyed by the account, so another
 * account gets a fresh one with none of the previous state. Analytics learns the user's id, or
 * null for an anonymous visitor.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../foundation/texts/i18n'
import { useAuth } from '../library/account/account-context'
import { syncAnalyticsIdentity } from '../library/analytics/analytics'
import { AppearLate } from '../library/appear-late'
import { useInterfaceParts } from '../library/interface-parts'
import { accountKeyOf, carryWorkspaceView } from './navigation/active-workspace-view'
import { WorkspaceApp } from './navigation/workspace-app'

/** Waits until it is known who is signed in. */
export function AppContent() {
  const { t } = useI18n()
  const { state } = useAuth()
  const { SignInDialog, CreditRechargeHost } = useInterfaceParts()
  const user = state.status === 'authenticated' ? state.user : null
  const userId = user?.id ?? null
  const { status } = state
  const accountKey = status === 'bootstrapping' ? null : accountKeyOf(state)
  const [lastAccountKey, setLastAccountKey] = useState(accountKey)
  // Setting state while rendering makes React render again before the children, so the view is
  // carried over before the WorkspaceApp of the new key mounts. The first known account follows
  // null and carries nothing.
  if (accountKey !== lastAccountKey) {
    if (accountKey && lastAccountKey) carryWorkspaceView(lastAccountKey, accountKey)
    setLastAccountKey(accountKey)
  }

  useEffect(() => {
    if (status === 'authenticated' || status === 'anonymous') syncAnalyticsIdentity(userId)
  }, [status, userId])

  if (status === 'bootstrapping') {
    return (
      <main className="grid h-full place-content-center">
        <AppearLate>
          <p role="status" className="appear-late text-fg-secondary">
            {t('auth.checking')}
          </p>
        </AppearLate>
      </main>
    )
  }
  return (
    <>
      <WorkspaceApp key={accountKey} user={user} />
      <SignInDialog />
      <CreditRechargeHost />
    </>
  )
}
