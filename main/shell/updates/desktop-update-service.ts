/*
 * Takes an update from the version check through the download to the installation, with one state
 * object that is replaced on each change and handed out as a copy. A check loads the signed
 * package description, has the transport find a server that offers it, and keeps the result in
 * memory; downloading and installing rely on that result and wait for a running check first. The
 * finished download and a begun installation are also recorded in a state file, which the
 * constructor passes on when it builds the first state. Failed checks, downloads and installations
 * end as an error code in the state, while opening the installer by hand rejects.
 */
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { release } from 'node:os'
import { join } from 'node:path'
import semver from 'semver'
import type { DesktopUpdateState, UpdateCode } from '#bridge/updates'
import { failureMessage } from '#schema/generation/technical-message'
import { clamp } from '#schema/record-reading'
import type { AppInfo } from '../../platform/app-life'
import type { UpdateInstaller } from '../../platform/installer'
import type { NetworkSession } from '../../platform/network'
import { codedUpdateError, updateCodeOf } from './coded-update-error'
import { DesktopUpdateTransport } from './desktop-update-transport'
import { initialUpdateState, waiting } from './initial-update-state'
import { type DownloadedPackage, InstallStateFile } from './install-state-file'
import { type DesktopUpdatePackage, loadTrustedPackage } from './release-manifest'
import type { ReleaseSettings } from './release-settings'
import { isSupportedPlatform, runningUnderARM64Translation } from './update-target'
import { compareDesktopUpdateVersions } from './update-versions'
import { verifyDownloadedPackage } from './verify-downloaded-package'

interface Deps {
  info: Pick<AppInfo, 'version' | 'packaged' | 'resourcesFolder' | 'userDataFolder'>
  settings: ReleaseSettings
  session: Pick<NetworkSession, 'fetch'>
  installer: UpdateInstaller
  /** Opens a file with the system's program for it. */
  openPath(path: string): Promise<void>
  countActiveGenerations(): number
  /** Has everything saved and stops what must not run while the program is replaced. */
  prepareInstall: () => Promise<void>
  /** Takes that back when the installation has failed. */
  recoverInstall: () => Promise<void>
  onStateChanged(state: DesktopUpdateState): void
}

const FIRST_CHECK_MS = 5_000
/**
 * Both timers count from start(): checks come after 5 seconds and then at 6, 12, 18 hours, as 6 *
 * 60 * 60 * 1000 is 21,600,000 ms.
 */
const CHECK_EVERY_MS = 6 * 60 * 60 * 1000

/** Keeps the installed program current with releases that the maker has signed. Failures are told in the state. */
export class DesktopUpdateService {
  readonly #deps: Deps
  readonly #file: InstallStateFile
  readonly #transport: DesktopUpdateTransport
  readonly #packageFolder: string
  /** Null when this installation can't be updated. */
  readonly #trust: ReleaseSettings['trust']
  /**
   * Replaced in #change, which also tells the listener. The constructor assigns it directly, so
   * the first state has to be read with getState().
   */
  #state: DesktopUpdateState
  /** What the last check has found. Nothing else is installed. */
  #trusted: DesktopUpdatePackage | null = null
  /**
   * The record can outlive its file, so a check and the manual opening look for the file on disk
   * before they use it.
   */
  #downloaded: DownloadedPackage | null
  #checking: Promise<void> | undefined
  /**
   * Set for as long as #fetchPackage runs, also when install() has called it, so cancelDownload()
   * stops that transfer too.
   */
  #transfer: AbortController | undefined
  #timers: NodeJS.Timeout[] = []

  constructor(deps: Deps) {
    this.#deps = deps
    const { info, session, settings } = deps
    this.#file = new InstallStateFile(info.userDataFolder)
    this.#packageFolder = join(info.userDataFolder, 'cache', 'updates')
    this.#transport = new DesktopUpdateTransport({ session, settings, folder: this.#packageFolder })
    const supported = isSupportedPlatform(info.resourcesFolder)
    this.#trust = supported ? settings.trust : null
    const { state, downloaded } = initialUpdateState(info, this.#file, supported)
    this.#downloaded = downloaded
    this.#state = state
    // #trust is null on an unsupported platform as well; this code marks the other case, a
    // supported platform whose settings carry no trust data.
    if (supported && !this.#trust)
      this.#state = { ...state, status: 'unsupported', errorCode: 'UPDATE_CONFIGURATION_MISSING', retryable: false }
  }

  /**
   * To be called once: a second call would overwrite #timers, and stop() could then no longer
   * reach the first pair.
   */
  start(): void {
    console.info('[TovanStudio][desktop-update] runtime', {
      platform: process.platform,
      arch: process.arch,
      runningUnderARM64Translation: runningUnderARM64Translation(),
      osRelease: release(),
    })
    // The installer that has done its work. Windows may still be running it; then the next download removes it.
    if (this.#state.status === 'install-succeeded') rm(this.#packageFolder, { recursive: true, force: true }).catch(() => {})
    if (!this.#trust) return
    // The background flag ends up in the log entry of a failure and changes nothing else about the
    // check.
    const check = () => void this.check({ background: true })
    this.#timers = [setTimeout(check, FIRST_CHECK_MS), setInterval(check, CHECK_EVERY_MS)]
    // Without unref() the interval would keep the process alive by itself.
    for (const timer of this.#timers) timer.unref()
  }

  stop(): void {
    // In Node clearTimeout also clears an interval, so one loop serves both timers. A check that
    // is already running isn't interrupted.
    for (const timer of this.#timers) clearTimeout(timer)
    this.#transfer?.abort()
  }

  getState(): DesktopUpdateState {
    return { ...this.#state }
  }

  /** Callers at the same time share one check. */
  async check({ background = false } = {}): Promise<DesktopUpdateState> {
    // A check replaces #trusted and the transport's list of servers, which a running transfer
    // still works with. While busy, the caller just gets the present state.
    if (this.#trust && !this.#isBusy) {
      this.#checking ??= this.#runCheck(background).finally(() => {
        this.#checking = undefined
      })
      await this.#checking
    }
    return this.getState()
  }

  /**
   * Starts from 'available', a cancelled download or an error; from any other status it returns
   * the state unchanged.
   */
  async download(): Promise<DesktopUpdateState> {
    if (!this.#deps.info.packaged) return this.#refuseInDevelopment()
    await this.#checking
    if (!['available', 'download-cancelled', 'error'].includes(this.#state.status)) return this.getState()
    // After a failed check #trusted is null while the status is 'error'. The retry then checks
    // first and goes on only if that ends in 'available'.
    if (!this.#trusted && (await this.check()).status !== 'available') return this.getState()
    // Tested after the awaits, because another call may have begun a transfer meanwhile. #change
    // sets 'downloading' before the next await, so two calls can't both get past this line.
    if (this.#trusted && !this.#isBusy) {
      this.#change({ status: 'downloading', progressPercent: 0, errorCode: null, retryable: false })
      const downloaded = await this.#fetchPackage(this.#trusted)
      if (downloaded) this.#change(waiting(downloaded))
    }
    return this.getState()
  }

  cancelDownload(): DesktopUpdateState {
    // The abort takes effect later, in the catch of #fetchPackage, so the state returned here is
    // still the one from before the cancellation.
    this.#transfer?.abort()
    return this.getState()
  }

  /** The program ends when the installation has begun. */
  async install(): Promise<DesktopUpdateState> {
    if (!this.#deps.info.packaged) return this.#refuseInDevelopment()
    await this.#checking
    const { status, availableVersion } = this.#state
    // 'install-blocked' is accepted so that the user can try again once the generations have
    // ended. After a failed installation the status is 'error', from which download() leads on.
    if (this.#isBusy || (status !== 'downloaded' && status !== 'install-blocked') || !availableVersion) return this.getState()
    if (this.#isBlockedByGenerations()) return this.getState()
    const downloaded = await this.#prepareInstaller(availableVersion)
    // Where the package had to be fetched anew, the user has gone on working for minutes.
    if (downloaded && !this.#isBlockedByGenerations()) await this.#runInstaller(downloaded)
    return this.getState()
  }

  /** For the user to install by hand what the program could not install. Rejects with what the user must know. */
  async openInstallerManually(): Promise<void> {
    const downloaded = this.#downloaded
    if (!downloaded || !existsSync(downloaded.installerPath)) throw new Error('The downloaded installer is no longer available.')
    const trusted = this.#trusted ?? (await this.#loadTrustedPackage())
    // The file is held against the signed description, not against the record in #downloaded, and
    // a rejection here keeps it from being opened.
    await verifyDownloadedPackage(downloaded.installerPath, trusted)
    await this.#deps.openPath(downloaded.installerPath)
  }

  get #isBusy(): boolean {
    // #transfer covers fetching, also the one within install(); the statuses cover the time after
    // it, when the installer is being prepared or has been started.
    return this.#transfer !== undefined || ['downloading', 'preparing-install', 'install-pending-verification'].includes(this.#state.status)
  }

  #isBlockedByGenerations(): boolean {
    const active = this.#deps.countActiveGenerations()
    if (active === 0) return false
    const errorCode = 'UPDATE_GENERATION_TASK_ACTIVE'
    this.#change({ status: 'install-blocked', errorCode, retryable: true, blockedGenerationTaskCount: active })
    return true
  }

  async #runCheck(background: boolean): Promise<void> {
    // With a download on disk the state goes on showing it during the check, so 'checking' appears
    // only where there is none.
    const downloaded = this.#downloaded && existsSync(this.#downloaded.installerPath) ? this.#downloaded : null
    if (!downloaded) this.#change({ status: 'checking', errorCode: null, retryable: false })
    try {
      const latest = await this.#loadTrustedPackage()
      // If 1.3.0 is downloaded and the manifest names 1.2.9, the check fails instead of going back
      // to the older release. Equal versions pass.
      if (downloaded && compareDesktopUpdateVersions(latest.version, downloaded.version) < 0) {
        const message = `Trusted update version ${latest.version} is older than downloaded version ${downloaded.version}.`
        throw codedUpdateError(message, 'UPDATE_MANIFEST_INVALID')
      }
      await this.#transport.check(latest, this.#trust!.releaseUrl)
      // Set after the transport has found a server, because download() there needs the list of
      // servers that its check() has filled.
      this.#trusted = latest
      this.#offer(latest, downloaded)
    } catch (error) {
      const errorCode = updateCodeOf(error) ?? 'UPDATE_CHECK_FAILED'
      // Without a connection the answer of the check before still counts; after any other failure that release may be withdrawn.
      if (!downloaded || errorCode !== 'UPDATE_CHECK_FAILED') this.#trusted = null
      if (!downloaded) return this.#fail(error, errorCode, { background })
      // #fail would set 'error' and so close the way to install(); the waiting state stays and
      // merely carries the code.
      this.#change({ ...waiting(downloaded), errorCode, retryable: true })
      console.warn('[TovanStudio][desktop-update] Latest-version check failed; verified download remains pending.', error)
    }
  }

  #offer(latest: DesktopUpdatePackage, downloaded: DownloadedPackage | null): void {
    if (downloaded?.version === latest.version) return this.#change(waiting(downloaded))
    // Reached with another version, or with a record whose file is gone. The record is dropped in
    // memory and on disk, so that it isn't taken for the current package later.
    if (this.#downloaded) {
      this.#downloaded = null
      this.#file.update({ downloadedPackage: undefined })
    }
    const answer = { progressPercent: null, errorCode: null, retryable: false }
    // Strictly greater: with 1.2.9 installed, a latest version of 1.2.9 or 1.2.8 counts as up to
    // date.
    if (semver.gt(latest.version, this.#deps.info.version))
      this.#change({ ...answer, status: 'available', availableVersion: latest.version, sizeBytes: latest.sizeBytes })
    else this.#change({ ...answer, status: 'up-to-date', availableVersion: null, sizeBytes: null })
  }

  /** Null when that has failed or was cancelled. What is there already, and is right, isn't fetched again. */
  async #fetchPackage(trusted: DesktopUpdatePackage): Promise<DownloadedPackage | null> {
    const transfer = new AbortController()
    this.#transfer = transfer
    try {
      const installerPath = await this.#transport.download(trusted, transfer.signal, (bytes) =>
        this.#showProgress(bytes / trusted.sizeBytes),
      )
      const downloaded = { ...trusted, installerPath }
      // Written after the transport has resolved, so a partial file is never recorded as a
      // download.
      this.#file.update({ downloadedPackage: downloaded })
      this.#downloaded = downloaded
      return downloaded
    } catch (error) {
      // The signal tells a cancellation from a failure, whatever error the transport has rejected
      // with.
      if (transfer.signal.aborted)
        this.#change({ status: 'download-cancelled', progressPercent: null, errorCode: 'UPDATE_DOWNLOAD_CANCELLED', retryable: true })
      else this.#fail(error, updateCodeOf(error) ?? 'UPDATE_DOWNLOAD_FAILED')
      return null
    } finally {
      this.#transfer = undefined
    }
  }

  #showProgress(part: number): void {
    // Rounded down, so 1,999 of 2,000 bytes show as 99 and 100 appears only when the last byte is
    // there.
    const progressPercent = clamp(Math.floor(part * 100), 0, 100)
    // Listeners hear of a new whole percent, not of each chunk. The status is compared too,
    // because a fetch within install() begins without 'downloading'.
    if (this.#state.status !== 'downloading' || this.#state.progressPercent !== progressPercent)
      this.#change({ status: 'downloading', progressPercent })
  }

  /**
   * Installs only the version the user was shown, and only if the last check still vouches for it.
   * If 1.2.9 was shown and #trusted is 1.3.0, this refuses. A matching package goes through
   * #fetchPackage again, which checks or replaces the file.
   */
  async #prepareInstaller(version: string): Promise<DownloadedPackage | null> {
    const trusted = this.#trusted
    if (trusted?.version === version) return this.#fetchPackage(trusted)
    if (trusted) this.#fail(new Error('The downloaded update is not the latest trusted version.'), 'UPDATE_MANIFEST_INVALID')
    else this.#fail(new Error('The downloaded update has not been checked against the latest manifest.'), 'UPDATE_CHECK_FAILED')
    return null
  }

  async #runInstaller({ version, installerPath }: DownloadedPackage): Promise<void> {
    const { prepareInstall, recoverInstall, installer } = this.#deps
    this.#change({ status: 'preparing-install', errorCode: null, retryable: false, blockedGenerationTaskCount: 0 })
    try {
      await prepareInstall()
      // Written before the installer starts, because the program ends once the installation has
      // begun and could not write it afterwards.
      this.#file.update({ pendingInstallVersion: version, pendingInstallStartedAt: new Date().toISOString() })
      this.#change({ status: 'install-pending-verification' })
      await installer.install(installerPath)
    } catch (error) {
      // Also runs when prepareInstall() itself has failed. Its own failure is only logged, so that
      // the state tells the error that came first.
      await recoverInstall().catch((reason: unknown) =>
        console.warn('[TovanStudio][desktop-update] Failed to restart local services after an install error.', reason),
      )
      this.#fail(error, installCode(error))
    }
  }

  #loadTrustedPackage(): Promise<DesktopUpdatePackage> {
    // Throws at once instead of rejecting, since the method isn't async. Both callers are async,
    // so for them it comes to the same.
    if (!this.#trust) throw new Error('Desktop update trust configuration is missing.')
    return loadTrustedPackage({ session: this.#deps.session, ...this.#trust })
  }

  #refuseInDevelopment(): DesktopUpdateState {
    this.#fail(new Error('Development mode cannot install packaged updates.'), 'UPDATE_DEVELOPMENT_MODE', { retryable: false })
    return this.getState()
  }

  /**
   * The log gets the stack and the state just the code. Fields such as availableVersion keep their
   * values.
   */
  #fail(error: unknown, errorCode: UpdateCode, { retryable = true, background = false } = {}): void {
    const reason = error instanceof Error ? (error.stack ?? error.message) : String(error)
    console.error('[TovanStudio][desktop-update]', { code: errorCode, retryable, background, reason })
    this.#change({ status: 'error', errorCode, retryable, progressPercent: null })
  }

  /**
   * Fields that aren't named stay as they were, so whoever leaves an error behind must set
   * errorCode to null.
   */
  #change(changes: Partial<DesktopUpdateState>): void {
    this.#state = { ...this.#state, ...changes }
    this.#deps.onStateChanged(this.getState())
  }
}

/**
 * The first match wins: 'Installation directory: access denied' fits the first two patterns and
 * counts as a permission problem.
 */
function installCode(error: unknown): UpdateCode {
  const message = failureMessage(error)
  if (/permission|access denied|eacces|eperm/i.test(message)) return 'UPDATE_INSTALL_PERMISSION_DENIED'
  if (/install(ation)? (location|directory)|invalid.*path/is.test(message)) return 'UPDATE_INVALID_INSTALL_LOCATION'
  if (/save handshake|timed out/i.test(message)) return 'UPDATE_SAVE_TIMEOUT'
  return process.platform === 'win32' ? 'UPDATE_SILENT_INSTALL_FAILED' : 'UPDATE_UNKNOWN'
}
