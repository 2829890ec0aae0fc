/*
 * Turns what is stored about updates into the state that the program starts with. The stored
 * fields are checked in a fixed order: a started installation is judged before a waiting package,
 * by comparing its version with the running one. Outcomes are written back, so the next start
 * doesn't report the same installation again.
 */
import { statSync } from 'node:fs'
import semver from 'semver'
import type { DesktopUpdateState } from '#bridge/updates'
import { isRecord } from '#schema/record-reading'
import type { AppInfo } from '../../platform/app-life'
import type { DownloadedPackage, InstallStateFile } from './install-state-file'
import { RELEASE_VERSION } from './update-versions'

/** What the previous run has left: an installation that worked or didn't, a package that waits for its installation, or nothing. */
export function initialUpdateState(
  info: Pick<AppInfo, 'version' | 'packaged'>,
  file: InstallStateFile,
  supported: boolean,
): { state: DesktopUpdateState; downloaded: DownloadedPackage | null } {
  const { version, packaged } = info
  const base: DesktopUpdateState = {
    status: supported ? 'idle' : 'unsupported',
    currentVersion: version,
    availableVersion: null,
    sizeBytes: null,
    progressPercent: null,
    errorCode: supported ? null : 'UPDATE_UNSUPPORTED_PLATFORM',
    retryable: false,
    blockedGenerationTaskCount: 0,
    developmentMode: !packaged,
    installationSupported: packaged,
  }
  const { pendingInstallVersion: pending, lastSuccessfulVersion, downloadedPackage } = file.read()
  if (pending === version) {
    // Replacing rather than updating also drops the pending version and the record of the
    // downloaded package.
    file.replace({ lastSuccessfulVersion: version })
    return { state: { ...base, status: 'install-succeeded', errorCode: null }, downloaded: null }
  }
  if (pending) {
    // The package's record goes too, so a retry can't start from it.
    file.replace({ lastSuccessfulVersion })
    const failure = { status: 'error', errorCode: 'UPDATE_INSTALL_VERSION_MISMATCH', retryable: true } as const
    return { state: { ...base, ...failure, availableVersion: pending }, downloaded: null }
  }
  if (packaged && isUsable(downloadedPackage, version))
    return { state: { ...base, ...waiting(downloadedPackage) }, downloaded: downloadedPackage }
  // Reached with a package that isn't newer, has another size than recorded, or belongs to an
  // unpackaged run. Its record is removed, its file stays.
  if (downloadedPackage) file.update({ downloadedPackage: undefined })
  return { state: base, downloaded: null }
}

/** The state of a verified package that can be installed. */
export function waiting({ version, sizeBytes }: DownloadedPackage) {
  return {
    status: 'downloaded',
    availableVersion: version,
    sizeBytes,
    progressPercent: 100,
    errorCode: null,
    retryable: false,
    blockedGenerationTaskCount: 0,
  } satisfies Partial<DesktopUpdateState>
}

function isUsable(stored: unknown, currentVersion: string): stored is DownloadedPackage {
  // The record comes from a JSON file, so its type is only a promise until it's checked here.
  if (!isRecord(stored) || typeof stored.version !== 'string' || typeof stored.installerPath !== 'string') return false
  // The user may have installed a newer version by hand meanwhile.
  if (!RELEASE_VERSION.test(stored.version) || !semver.gt(stored.version, currentVersion)) return false
  // Compares the size alone and computes no hash. A missing file gives undefined instead of an
  // exception.
  return statSync(stored.installerPath, { throwIfNoEntry: false })?.size === stored.sizeBytes
}
