import type { AccountUser, RememberedLogins } from '#bridge/auth'

/** Whether the next sign-in of this user needs no password on this computer. */
export function isLoginRemembered({ accounts }: Pick<RememberedLogins, 'accounts'>, user: Pick<AccountUser, 'id' | 'username' | 'email'>) {
  const identifiers = [user.username, user.email].flatMap((identifier) => (identifier ? [normalize(identifier)] : []))
  return accounts.some(({ accountId, identifier }) => accountId === user.id || identifiers.includes(normalize(identifier)))
}

const normalize = (identifier: string) => identifier.trim().toLowerCase()
