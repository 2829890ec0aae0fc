/*
 * Waits on the window for the recharge event and shows the dialog, loaded on demand, to the user
 * who is signed in. A request made while signed out opens the sign-in dialog and is kept until a
 * user id appears.
 */
import { lazy, Suspense, useEffect, useState } from 'react'
import { useAuth } from '../../library/account/account-context'
import { accountService } from '../../library/account/account-service'
import { creditRechargeRequestedEvent } from '../../library/account/credit-recharge-request'

const CreditRechargeDialog = lazy(async () => ({ default: (await import('./credit-recharge-dialog')).CreditRechargeDialog }))

/** Answers `requestCreditRecharge`. Somebody who is signed out signs in first, and then finds the dialog open. */
export function CreditRechargeHost() {
  const { state, dialogOpen, openDialog } = useAuth()
  const userId = state.status === 'authenticated' ? state.user.id : null
  const [requested, setRequested] = useState(false)
  // Stays true after closing, so the dialog remains mounted with `open` false and a running
  // checkout keeps its state.
  const [wasRequested, setWasRequested] = useState(false)
  // Sign-in was closed without success. The request is dropped here, or a much later sign-in would
  // suddenly bring up the recharge dialog.
  if (requested && !userId && !dialogOpen) setRequested(false)

  useEffect(() => {
    function open() {
      if (!userId) openDialog()
      setRequested(true)
      setWasRequested(true)
    }
    window.addEventListener(creditRechargeRequestedEvent, open)
    return () => window.removeEventListener(creditRechargeRequestedEvent, open)
  }, [userId, openDialog])

  const api = accountService()
  if (!wasRequested || !userId || !api) return null
  return (
    <Suspense>
      <CreditRechargeDialog key={userId} api={api} open={requested} onClose={() => setRequested(false)} />
    </Suspense>
  )
}
