import type { AuthState as SessionState } from '#bridge/auth'
import type { TovanApi } from '#bridge/contract'

export type AuthState =
  | SessionState
  /** Nobody knows whether the user is signed in, because the question failed. */
  | { status: 'verification_unavailable'; message: string }

/** What the main process does for the cloud account. */
export type AccountService = TovanApi['auth']

/** Undefined in a plain browser. */
export function accountService(): AccountService | undefined {
  return window.tovan?.auth
}

export function requireBillingApi(): AccountService {
  const service = accountService()
  if (!service) throw new Error('Billing is available in the desktop client.')
  return service
}
