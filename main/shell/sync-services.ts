import { ensureCloudAuthentication } from '../capabilities'
import { PersonalAutoSync, PersonalSyncService, syncRequests } from '../sync'
import type { AccountDesktop } from './services'

/** What keeps an account's projects and worlds alike on all its devices. */
export function connectSync({ bridge, store, cloudAccount: account, workspaceFolder, resolveAuthState }: AccountDesktop) {
  const personalSync = new PersonalSyncService({ store, account })
  const autoSync = new PersonalAutoSync({
    store,
    account,
    service: personalSync,
    mayRun: () => workspaceFolder.getState().writable,
    notify: () => bridge.broadcast('sync.onDidChange', undefined),
  })
  const signIn = { store, account, resolveAuthState }
  bridge.handle(
    'sync',
    syncRequests(personalSync, autoSync, ({ window }) => ensureCloudAuthentication(signIn, window, 'personal_sync')),
  )
  return { personalSync, autoSync }
}
