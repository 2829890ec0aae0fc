import { isOneOf, type JsonRecord } from '../../record-reading'
import { isRetryableCloudMediaCompletionFailure } from './cloud-task-recovery'
import { readProviderTaskId } from './run-ownership'

/** What these report as a task can't be asked for again. */
const UNRESUMABLE_PROVIDERS = ['openai', 'seedream']
/** The user's own provider has not failed: the time, the network or the disk ran out. */
const UNFETCHED_CODES = [
  'GENERATION_TASK_TIMEOUT',
  'GENERATION_ARTIFACT_PERSIST_FAILED',
  'KIE_TASK_POLLING_TIMEOUT',
  'KIE_TASK_POLLING_NETWORK_ERROR',
  'KIE_OUTPUT_DOWNLOAD_TIMEOUT',
  'KIE_OUTPUT_DOWNLOAD_NETWORK_ERROR',
  'KIE_ASSET_STORE_FAILED',
]

export function hasResumableOwnKeyTask(state: JsonRecord): boolean {
  return readProviderTaskId(state) !== '' && !isOneOf(UNRESUMABLE_PROVIDERS, state.generationProvider)
}

/** Whether a failed run is paid for and its result can still be fetched. */
export function canFetchPaidResult(state: JsonRecord): boolean {
  if (state.generationMode === 'cloud') return isRetryableCloudMediaCompletionFailure(state)
  return state.status === 'failed' && isOneOf(UNFETCHED_CODES, state.generationErrorCode) && hasResumableOwnKeyTask(state)
}
