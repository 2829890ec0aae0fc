import { isCloudAssetRecoveryExhausted } from '../../generation/cloud-asset-delivery'
import { type JsonRecord, toText } from '../../record-reading'
import { readProviderTaskId } from './run-ownership'

/** A cloud task whose result can be fetched, is on its way, or may still come. */
export type CloudTaskRecoveryPhase = 'available' | 'delivering' | 'confirming'

/** Nothing will come of the task any more. */
const HOPELESS_CODES: ReadonlySet<string> = new Set(['GENERATION_CANCELED_BEFORE_SUBMISSION', 'PROVIDER_RECOVERY_EXHAUSTED'])
/** Only the way to the cloud or to the disk was interrupted. */
export const CLOUD_TRANSPORT_CODES: ReadonlySet<string> = new Set([
  'CLOUD_NETWORK_ERROR',
  'CLOUD_REQUEST_TIMEOUT',
  'GENERATION_SUBMISSION_BUSY',
  'CLOUD_ASSET_DOWNLOAD_FAILED',
  'CLOUD_ASSET_STORE_FAILED',
])
/** After these a run is over for the studio, and its task may go on in the cloud and be paid for. */
export const UNCONFIRMED_CLOUD_CODES: ReadonlySet<string> = new Set([
  ...CLOUD_TRANSPORT_CODES,
  'GENERATION_TASK_TIMEOUT',
  'AUTHENTICATION_REQUIRED',
  'UNAUTHORIZED',
])
const ENDED = ['failed', 'canceled', 'cancelled']
const DELIVERING = ['succeeded', 'asset_download_retry', 'asset_backup_pending']
const CONFIRMING = ['recovering', 'task_submission_retry', 'task_status_retry']

/** Whether a failed run can be resumed with the task that the cloud already has. */
export function isRetryableCloudMediaCompletionFailure(data: JsonRecord): boolean {
  const { code, providerStatus } = readTask(data)
  if (data.status !== 'failed' || !hasCloudTask(data) || isOver(data) || code === 'CLOUD_GENERATION_ASSET_MISSING') return false
  return data.generationRetryable === true || CLOUD_TRANSPORT_CODES.has(code) || ['recovering', 'succeeded'].includes(providerStatus)
}

/** Undefined when there is nothing to recover. */
export function getCloudTaskRecoveryPhase(data: JsonRecord): CloudTaskRecoveryPhase | undefined {
  const { code, providerStatus } = readTask(data)
  if (data.status === 'complete' || data.generationCanCancelBeforeSubmission === true) return undefined
  if (data.generationProviderStatus === 'task_prepare_retry' || !hasCloudTask(data) || isOver(data)) return undefined
  if (isRetryableCloudMediaCompletionFailure(data)) return 'available'
  if (DELIVERING.includes(providerStatus) || code === 'CLOUD_ASSET_DOWNLOAD_FAILED' || code === 'CLOUD_ASSET_STORE_FAILED')
    return 'delivering'
  return data.generationStage === 'waiting_for_service' || CONFIRMING.includes(providerStatus) ? 'confirming' : undefined
}

/**
 * Whether a failed run is to be resumed now that the network is back. `claims` remembers by run key the last reconnection
 * that did so, so that it happens once for each. A disk that failed isn't mended by the network.
 */
export function claimCloudReconnectRecovery(data: JsonRecord, runKey: string, epoch: number, claims: Map<string, number>): boolean {
  if (epoch <= 0 || claims.get(runKey) === epoch || !isRetryableCloudMediaCompletionFailure(data)) return false
  const code = data.generationErrorCode
  const wasOffline = typeof code === 'string' && CLOUD_TRANSPORT_CODES.has(code) && code !== 'CLOUD_ASSET_STORE_FAILED'
  if (!wasOffline && readTask(data).providerStatus !== 'recovering') return false
  claims.set(runKey, epoch)
  return true
}

/** For a failure of which only the message is known, with its code in front. */
export const isUnconfirmedCloudFailure = (message: string): boolean => UNCONFIRMED_CLOUD_CODES.has(/^\[(\w+)\]/.exec(message)?.[1] ?? '')

const readTask = (data: JsonRecord) => ({
  code: toText(data.generationErrorCode).toUpperCase(),
  providerStatus: toText(data.generationProviderStatus).toLowerCase(),
})

const hasCloudTask = (data: JsonRecord) => data.generationMode === 'cloud' && readProviderTaskId(data) !== ''

function isOver(data: JsonRecord): boolean {
  const { code, providerStatus } = readTask(data)
  return isCloudAssetRecoveryExhausted(code) || HOPELESS_CODES.has(code) || ENDED.includes(providerStatus)
}
