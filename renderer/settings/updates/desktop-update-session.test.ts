import { expect, test } from 'vitest'
import type { DesktopUpdateState } from '#bridge/updates'
import { DesktopUpdateSession } from './desktop-update-session'

type State = Partial<DesktopUpdateState>

/** The state is pushed before the first answer, which is out of date. A download ends only when it is cancelled. */
function open(pushed: State, checked: State = {}) {
  const asked: string[] = []
  const full = (state: State) => ({ currentVersion: '1.0.0', availableVersion: '2.0.0', errorCode: null, ...state }) as DesktopUpdateState
  const answer = (name: string, state: State) => async () => (asked.push(name), full(state))
  let cancel = () => {}
  const cancelled = new Promise<DesktopUpdateState>((resolve) => (cancel = () => resolve(full({ status: 'download-cancelled' }))))
  const session = new DesktopUpdateSession({
    getState: async () => full({ status: 'idle' }),
    check: answer('check', checked),
    download: () => (asked.push('download'), cancelled),
    cancelDownload: () => (cancel(), cancelled),
    install: answer('install', { status: 'preparing-install' }),
    openInstallerManually: async () => {},
    onStateChanged: (listener) => (listener(full(pushed)), () => {}),
  })
  session.start()
  return { view: session.getView, asked }
}

test.each<[State, string[]]>([
  [{ status: 'downloaded' }, ['check', 'install']],
  [{ status: 'downloaded', availableVersion: '3.0.0' }, ['check']],
  [{ status: 'downloaded', errorCode: 'UPDATE_CHECK_FAILED' }, ['check']],
  [{ status: 'error', errorCode: 'UPDATE_VERSION_REVOKED' }, ['check']],
])('installing, when the fresh check says %o, asks for %o', async (checked, expected) => {
  const { view, asked } = open({ status: 'install-blocked' }, checked)
  await view().install()
  expect(asked).toEqual(expected)
})

test.each<[DesktopUpdateState['errorCode'], string[]]>([
  ['UPDATE_MANIFEST_SIGNATURE_INVALID', ['check', 'download']],
  ['UPDATE_DOWNLOAD_FAILED', ['download']],
])('a retry after %s asks for %o, and only cancelling gets through meanwhile', async (errorCode, expected) => {
  const { view, asked } = open({ status: 'error', errorCode }, { status: 'available' })
  const running = view().download()
  await view().check()
  await expect.poll(() => asked).toEqual(expected)
  expect(view().state?.status).not.toBe('idle')
  await Promise.all([view().cancelDownload(), running])
  expect(view()).toMatchObject({ busy: false, state: { status: 'download-cancelled' } })
})
