import { lazy, Suspense, useState } from 'react'
import { useAuth } from '../../library/account/account-context'
import { useCloudConfigured } from '../../library/account/use-cloud-configured'

const AuthDialog = lazy(async () => ({ default: (await import('./auth-dialog')).AuthDialog }))

/** Brings the dialog's code along when it is first asked for. From then on the dialog stays, and keeps its drafts. */
export function SignInDialog() {
  const { dialogOpen } = useAuth()
  const isConfigured = useCloudConfigured()
  const [wasOpen, setWasOpen] = useState(false)
  if (dialogOpen && !wasOpen) setWasOpen(true)
  return <Suspense>{wasOpen && isConfigured && <AuthDialog />}</Suspense>
}
