import type { AppInfo, AppLife } from '../../platform/app-life'
import type { Handlers, ScriptBridge } from '../../platform/bridge'
import { SystemInstaller } from '../../platform/installer'
import type { NetworkSession } from '../../platform/network'
import { openPath } from '../../platform/system-links'
import type { LocalStore } from '../../store'
import type { MainWindow } from '../main-window'
import type { SaveHandshake } from '../save-handshake'
import type { UpdateHooks } from '../start-desktop'
import { countActiveGenerations } from './active-generations'
import { DesktopUpdateService } from './desktop-update-service'
import { readReleaseSettings } from './release-settings'

interface Options {
  info: AppInfo
  life: AppLife
  bridge: ScriptBridge
  session: NetworkSession
  store: LocalStore
  window: Pick<MainWindow, 'current'>
  saveHandshake: SaveHandshake
  hooks: UpdateHooks
}

/** A canvas with large images may still be writing them. */
const SAVE_LIMIT_MS = 30_000

/** Answers the interface's requests for updates. The checks begin when the service is started. */
export function connectDesktopUpdates({ info, life, bridge, session, store, window, saveHandshake, hooks }: Options): DesktopUpdateService {
  const service = new DesktopUpdateService({
    info,
    session,
    settings: readReleaseSettings(),
    installer: new SystemInstaller(life),
    openPath,
    countActiveGenerations: () => countActiveGenerations(store),
    async prepareInstall() {
      if (window.current) await saveHandshake.requestWindowSave(window.current, SAVE_LIMIT_MS)
      await hooks.prepareApplication()
    },
    recoverInstall: () => hooks.recoverApplication(),
    onStateChanged: (state) => bridge.broadcast('updates.onStateChanged', state),
  })
  bridge.handle('updates', updateRequests(service))
  life.beforeQuit('updates', () => service.stop())
  return service
}

function updateRequests(service: DesktopUpdateService): Handlers<'updates'> {
  return {
    getState: () => service.getState(),
    check: () => service.check(),
    download: () => service.download(),
    cancelDownload: () => service.cancelDownload(),
    install: () => service.install(),
    openInstallerManually: () => service.openInstallerManually(),
  }
}
