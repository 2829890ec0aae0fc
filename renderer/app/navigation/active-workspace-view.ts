import type { AuthState } from '../../library/account/account-service'
import { isRecord } from '#schema/record-reading'
import type { WorldReturnSection } from './workspace-location'

/** What fills the window. */
export type ActiveWorkspaceView =
  | { kind: 'home' | 'profile' | 'settings' | 'trash' }
  /** Without an id, the store's active project. */
  | { kind: 'project'; projectId?: string; hasOpenedByItself?: boolean }
  | { kind: 'world'; worldId: string; returnSection: WorldReturnSection }
  /** Nothing is known of this session: the store's active project, or else the library. */
  | { kind: 'stored' }

const activeWorkspaceViewKeyPrefix = 'tovan-studio-active-workspace-view:v2'

/** The account's key while nobody is signed in. */
export const ANONYMOUS = 'anonymous'

export const accountKeyOf = (state: AuthState): string => (state.status === 'authenticated' ? state.user.id : ANONYMOUS)

/** Each account has its own view. It outlives a reload of the window, not the session. */
export const accountWorkspaceViewKey = (accountKey: string) => `${activeWorkspaceViewKeyPrefix}:${accountKey}`

export function storeActiveWorkspaceView(accountKey: string, view: Exclude<ActiveWorkspaceView, { kind: 'stored' }>): void {
  try {
    sessionStorage.setItem(accountWorkspaceViewKey(accountKey), JSON.stringify(view))
  } catch {
    // Then a reload begins in the library.
  }
}

/**
 * Whoever signs in stays where they were. Whose session ends comes back to their own place with the next, unless they have gone somewhere
 * meanwhile.
 */
export function carryWorkspaceView(from: string, to: string): void {
  const view = readActiveWorkspaceView(from)
  const isLeft = view.kind === 'project' && view.hasOpenedByItself && readActiveWorkspaceView(to).kind !== 'stored'
  if (from === ANONYMOUS && view.kind !== 'stored' && !isLeft) storeActiveWorkspaceView(to, view)
  // Signing out happens on the profile, which is no place to come back to.
  if (view.kind === 'profile') forgetView(from)
  if (to === ANONYMOUS) forgetView(to)
}

export function readActiveWorkspaceView(accountKey: string): ActiveWorkspaceView {
  const view = readStored(accountWorkspaceViewKey(accountKey))
  switch (view?.kind) {
    case 'production':
      return { kind: 'project' }
    case 'project':
      if (typeof view.projectId !== 'string') return { kind: 'project' }
      return { kind: 'project', projectId: view.projectId, ...(view.hasOpenedByItself === true && { hasOpenedByItself: true }) }
    case 'home':
    case 'profile':
    case 'settings':
    case 'trash':
      return { kind: view.kind }
    case 'world':
      if (typeof view.worldId !== 'string') break
      return { kind: 'world', worldId: view.worldId, returnSection: view.returnSection === 'all' ? 'all' : 'worlds' }
  }
  return { kind: 'stored' }
}

function forgetView(accountKey: string) {
  try {
    sessionStorage.removeItem(accountWorkspaceViewKey(accountKey))
  } catch {
    // Then none was stored.
  }
}

function readStored(key: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(sessionStorage.getItem(key) ?? 'null')
    return isRecord(value) ? value : null
  } catch {
    return null
  }
}
