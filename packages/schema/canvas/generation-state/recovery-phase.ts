import { type JsonRecord, toText } from '../../record-reading'
import { canFetchPaidResult, readTaskStanding } from './paid-result'
import { readProviderTaskId } from './run-ownership'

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

/**
 * Whether a failed run is to follow its task again, now that the project was opened or the network is back. `claims` remembers by
 * run key the last time that it did, so that it happens once for each.
 */
export function claimReconnectRecovery(state: JsonRecord, runKey: string, epoch: number, claims: Map<string, number>): boolean {
  if (epoch <= 0 || claims.get(runKey) === epoch || readTaskStanding(state) !== 'taken') return false
  if (DISK_CODES.includes(toText(state.generationErrorCode).toUpperCase())) return false
  claims.set(runKey, epoch)
  return true
}
