/** How long the result of a finished cloud task is asked for before it counts as lost. */
const CLOUD_ASSET_DELIVERY_RECOVERY_MAX_WAIT_MS = 600_000

interface CloudFailure {
  code?: string
  httpStatus?: number
  message?: string
}

interface DeliveryWindow {
  startedAtMs: number
  nowMs: number
  maxWaitMs?: number
}

/** Only a new, paid generation helps. */
export function isCloudAssetRecoveryExhausted(code: string | null | undefined): boolean {
  return ['CLOUD_ASSET_DOWNLOAD_NOT_FOUND', 'CLOUD_ASSET_RECOVERY_EXHAUSTED'].includes(code?.trim().toUpperCase() ?? '')
}

export function isCloudAssetDownloadNotFound({ code, httpStatus }: CloudFailure): boolean {
  return code === 'CLOUD_ASSET_DOWNLOAD_FAILED' && (httpStatus === 404 || httpStatus === 410)
}

export function isCloudAssetUploadPendingError({ code, httpStatus, message = '' }: CloudFailure): boolean {
  if (code === 'ASSET_UPLOAD_PENDING') return true
  return httpStatus === 409 && code === 'RESOURCE_CONFLICT' && message.includes('Asset object has not been uploaded yet.')
}

export function resolveCloudAssetDeliveryRemainingMs(window: DeliveryWindow): number {
  return Math.max(0, window.startedAtMs + (window.maxWaitMs ?? CLOUD_ASSET_DELIVERY_RECOVERY_MAX_WAIT_MS) - window.nowMs)
}

/** Null when the time is up. */
export function resolveCloudAssetDeliveryRetryDelay({
  retryIntervalMs,
  ...window
}: DeliveryWindow & { retryIntervalMs: number }): number | null {
  const remainingMs = resolveCloudAssetDeliveryRemainingMs(window)
  return remainingMs > 0 ? Math.min(Math.max(retryIntervalMs, 1000), remainingMs) : null
}
