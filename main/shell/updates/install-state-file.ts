import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '#schema/record-reading'
import { renameSyncWithWindowsRetry } from '../../platform/shared-files'
import type { DesktopUpdatePackage } from './release-manifest'

export interface DownloadedPackage extends DesktopUpdatePackage {
  installerPath: string
}

interface DesktopUpdateInstallState {
  /** Was verified when it was written. */
  downloadedPackage?: DownloadedPackage
  /** The version whose installation was started. */
  pendingInstallVersion?: string
  pendingInstallStartedAt?: string
  lastSuccessfulVersion?: string
}

/** What must be known about updates after the program has started again. */
export class InstallStateFile {
  readonly #path: string

  constructor(userDataFolder: string) {
    this.#path = join(userDataFolder, 'desktop-update-state.json')
  }

  read(): DesktopUpdateInstallState {
    try {
      const stored: unknown = JSON.parse(readFileSync(this.#path, 'utf8'))
      return isRecord(stored) ? stored : {}
    } catch {
      return {}
    }
  }

  /** Keeps the fields that aren't named. An undefined one is removed. */
  update(changes: DesktopUpdateInstallState): void {
    this.replace({ ...this.read(), ...changes })
  }

  replace(state: DesktopUpdateInstallState): void {
    writeFileSync(`${this.#path}.new`, `${JSON.stringify(state, null, 2)}\n`, { mode: 0o600 })
    renameSyncWithWindowsRetry(`${this.#path}.new`, this.#path)
  }
}
