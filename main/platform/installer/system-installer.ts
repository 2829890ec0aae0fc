import { findProgram, runProgram } from '../programs'
import { openPath } from '../system-links'

/** Installs a downloaded update. Whoever calls it has checked that the file is the maker's. */
export interface UpdateInstaller {
  /** Ends the program. Rejects, and leaves the program running, when the installation can't be started or is refused. */
  install(file: string): Promise<void>
}

export class SystemInstaller implements UpdateInstaller {
  readonly #app: { quit(options?: { relaunch: boolean }): Promise<void> }

  constructor(app: { quit(options?: { relaunch: boolean }): Promise<void> }) {
    this.#app = app
  }

  async install(file: string): Promise<void> {
    const [pkexec, aptGet] = [findProgram('pkexec'), findProgram('apt-get')]
    if (process.platform === 'win32') {
      await startWindowsInstaller(file)
    } else if (file.endsWith('.deb') && pkexec && aptGet) {
      // The system asks for the user's password. The new version lies in place before this one ends.
      const { code, stderr } = await runProgram(pkexec, [aptGet, 'install', '--yes', file])
      if (code === 126 || code === 127) throw new Error('The permission to install the update was not given.')
      if (code !== 0) throw new Error(`The update could not be installed: ${stderr.trim()}`)
      return this.#app.quit({ relaunch: true })
    } else {
      await openPath(file)
    }
    return this.#app.quit()
  }
}

/** The installer works without questions, waits for the end of the running program and starts the new one. */
async function startWindowsInstaller(file: string): Promise<void> {
  const { openApp } = await import('open')
  const starter = await openApp(file, { arguments: ['/S'] })
  if (starter.exitCode) throw new Error('The installer could not be started.')
}
