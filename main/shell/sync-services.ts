import { ensureCloudAuthentication } from '../capabilities'
import { PersonalAutoSync, PersonalSyncService, syncRequests } from '../sync'
import type { Desktop, DesktopServices, SignInState } from './services'

/** What keeps an account's projects and worlds alike on all its devices. */
export const syncServices: Pick<DesktopServices, 'personalSync' | 'autoSync'> = {
  personalSync: (desktop) => new PersonalSyncService(syncDeps(desktop)),
  autoSync(desktop, { mayRun }) {
    const { bridge, accountSwitch } = desktop
    const deps = syncDeps(desktop)
    const service = new PersonalSyncService(deps)
    const autoSync = new PersonalAutoSync({ ...deps, service, mayRun, notify: () => bridge.broadcast('sync.onDidChange', undefined) })
    const signIn = { ...deps, resolveAuthState: (state: SignInState) => accountSwitch.resolveAuthState(state) }
    bridge.handle(
      'sync',
      syncRequests(service, autoSync, ({ window }) => ensureCloudAuthentication(signIn, window, 'personal_sync')),
    )
    return autoSync
  },
}

function syncDeps({ store, cloudAccount: account }: Desktop) {
  if (!account) throw new Error('The personal sync needs the cloud account.')
  return { store, account }
}
