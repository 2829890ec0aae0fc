import { event, pageMethod, request } from './method'

export type DesktopUpdateStatus =
  | 'idle'
  | 'checking'
  | 'available'
  | 'up-to-date'
  | 'downloading'
  | 'download-cancelled'
  | 'downloaded'
  | 'install-blocked'
  | 'preparing-install'
  | 'install-pending-verification'
  | 'install-succeeded'
  | 'error'
  | 'unsupported'

/** The interface has a text for each of these. */
export type UpdateCode =
  | 'UPDATE_UNSUPPORTED_PLATFORM'
  | 'UPDATE_CONFIGURATION_MISSING'
  | 'UPDATE_CHECK_FAILED'
  | 'UPDATE_MANIFEST_INVALID'
  | 'UPDATE_MANIFEST_SIGNATURE_INVALID'
  | 'UPDATE_VERSION_REVOKED'
  | 'UPDATE_UNSUPPORTED_OS'
  | 'UPDATE_DEVELOPMENT_MODE'
  | 'UPDATE_DOWNLOAD_CANCELLED'
  | 'UPDATE_DOWNLOAD_FAILED'
  | 'UPDATE_HASH_MISMATCH'
  | 'UPDATE_GENERATION_TASK_ACTIVE'
  | 'UPDATE_INSTALL_PERMISSION_DENIED'
  | 'UPDATE_INVALID_INSTALL_LOCATION'
  | 'UPDATE_SAVE_TIMEOUT'
  | 'UPDATE_SILENT_INSTALL_FAILED'
  | 'UPDATE_UNKNOWN'
  | 'UPDATE_INSTALL_VERSION_MISMATCH'

export interface DesktopUpdateState {
  status: DesktopUpdateStatus
  currentVersion: string
  availableVersion: string | null
  sizeBytes: number | null
  /** 0 to 100. */
  progressPercent: number | null
  errorCode: UpdateCode | null
  /** Trying the same action again can succeed. */
  retryable: boolean
  blockedGenerationTaskCount: number
  developmentMode: boolean
  installationSupported: boolean
}

export const updates = {
  getState: request<() => Promise<DesktopUpdateState>>(),
  check: request<() => Promise<DesktopUpdateState>>(),
  download: request<() => Promise<DesktopUpdateState>>(),
  cancelDownload: request<() => Promise<DesktopUpdateState>>(),
  install: request<() => Promise<DesktopUpdateState>>(),
  openInstallerManually: request<() => Promise<void>>(),
  onStateChanged: event<DesktopUpdateState>(),
  /** The listener saves the page's work. The installation waits for its promise and stops when it rejects. */
  onPrepareInstall: pageMethod<(listener: () => Promise<void>) => () => void>(),
}
