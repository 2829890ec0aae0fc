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

export interface DesktopUpdateState {
  status: DesktopUpdateStatus
  currentVersion: string
  availableVersion: string | null
  sizeBytes: number | null
  /** 0 to 100. */
  progressPercent: number | null
  errorCode: string | null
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
