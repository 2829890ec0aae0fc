import { type JsonRecord, toText } from '../../record-reading'
import { CLOUD_TRANSPORT_CODES } from './cloud-task-recovery'
import { canFetchPaidResult, readTaskStanding } from './paid-result'
import { readProviderTaskId, RECOVERING_PROVIDER_STATUS } from './run-ownership'

/** A paid task whose result can be fetched, is on its way, or may still come. */
export type TaskRecoveryPhase = 'available' | 'delivering' | 'confirming'

const DELIVERING = ['succeeded', 'asset_download_retry', 'asset_backup_pending']
const CONFIRMING = ['recovering', 'task_submission_retry', 'task_status_retry']
/** A disk that failed isn't mended by the network. */
const DISK_CODES = ['CLOUD_ASSET_STORE_FAILED', 'GENERATION_ARTIFACT_PERSIST_FAILED', 'KIE_ASSET_STORE_FAILED']

/** Undefined when there is nothing to recover. */
export function getTaskRecoveryPhase(state: JsonRecord): TaskRecoveryPhase | undefined {
  if (state.status === 'failed') return canFetchPaidResult(state) ? 'available' : undefined
  const isFollowed = state.generationMode === 'cloud' && readProviderTaskId(state) !== '' && state.status !== 'complete'
  if (!isFollowed || state.generationCanCancelBeforeSubmission === true) return undefined
  const told = toText(state.generationProviderStatus).toLowerCase()
  if (DELIVERING.includes(told)) return 'delivering'
  return state.generationStage === 'waiting_for_service' || CONFIRMING.includes(told) ? 'confirming' : undefined
}

/** The last time that the project was opened or the network came back. */
interface Reconnection {
  /** Counted from 1, and 0 while there has been none. */
  epoch: number
  at: string
}

/**
 * Whether a failed run is to follow its task again after a reconnection. `claims` remembers by run key the last one for which it did,
 * so that it happens once for each. What has failed since is left to the user, unless it was only cut off.
 */
export function claimReconnectRecovery(
  state: JsonRecord,
  runKey: string,
  { epoch, at }: Reconnection,
  claims: Map<string, number>,
): boolean {
  if (epoch <= 0 || claims.get(runKey) === epoch || readTaskStanding(state) !== 'taken') return false
  const code = toText(state.generationErrorCode).toUpperCase()
  const wasCutOff = CLOUD_TRANSPORT_CODES.has(code) || toText(state.generationProviderStatus) === RECOVERING_PROVIDER_STATUS
  if (DISK_CODES.includes(code) || (!wasCutOff && toText(state.failedAt) > at)) return false
  claims.set(runKey, epoch)
  return true
}
