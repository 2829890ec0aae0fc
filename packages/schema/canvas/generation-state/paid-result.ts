import { forgetsMediaTasks } from '../../generation/own-key-providers'
import type { GenerationProgressEvent } from '../../generation/progress'
import { type JsonRecord, toText } from '../../record-reading'
import { CLOUD_TRANSPORT_CODES } from './cloud-task-recovery'
import { isCloudTask, isGenerationRunning, readProviderTaskId, RECOVERING_PROVIDER_STATUS } from './run-ownership'

/**
 * What is known of the task that a failed run has ordered. This decides every way on: the node's button, the task list, the batches,
 * a restart and agents.
 */
export type TaskStanding =
  /** A service took it, and hasn't said that it failed or is gone. It is followed, and nothing orders it again. */
  | 'taken'
  /** It may have been taken and paid for, and nobody can be asked. Only the user orders it again, and reads why. */
  | 'unclear'
  /** No service has it, so it may be ordered again. */
  | 'settled'

/** In place of a provider's status: it no longer has the task or its result, or the user has removed the way to it. */
export const TASK_GONE = 'gone'
/** In place of a failure's code: another of the user's devices has ordered it, and its result may still come from there. */
const ON_OTHER_DEVICE = 'GENERATION_ON_OTHER_DEVICE'
/** The words with which services give a task up. */
const ENDED = ['fail', 'failed', 'canceled', 'cancelled', 'expired', TASK_GONE]
/** The cloud's codes that say the same, also of a task that was never submitted. */
const END_CODES = [
  'CLOUD_ASSET_DOWNLOAD_NOT_FOUND',
  'CLOUD_ASSET_RECOVERY_EXHAUSTED',
  'CLOUD_GENERATION_ASSET_MISSING',
  'CLOUD_TASK_IDENTITY_MISMATCH',
  'CLOUD_TASK_IDENTITY_MISSING',
  'CLOUD_TASK_NOT_FOUND',
  'CLOUD_TASK_NOT_SUBMITTED',
  'GENERATION_CANCELED_BEFORE_SUBMISSION',
  'GENERATION_TASK_CANCELED',
  'PROVIDER_RECOVERY_EXHAUSTED',
]
/** The cloud has prepared the task, which costs nothing before it is submitted. */
const PREPARED = ['pending', 'task_prepare_retry']
/** After these nobody knows whether the cloud got a submission. */
const UNANSWERED_CODES: ReadonlySet<string> = new Set([
  ...CLOUD_TRANSPORT_CODES,
  'CLOUD_TASK_RECOVERY_REQUIRED',
  'DESKTOP_GENERATION_INTERRUPTED',
  'GENERATION_TASK_TIMEOUT',
])
/** A receipt's id begins with it. */
const RECEIPT_PREFIX = 'media-'

export function readTaskStanding(state: JsonRecord): TaskStanding {
  if (state.status !== 'failed') return 'settled'
  const code = toText(state.generationErrorCode).toUpperCase()
  const told = readStatus(state.generationProviderStatus)
  if (code === 'PROVIDER_SUBMISSION_UNKNOWN' || isOrderedElsewhere(state)) return 'unclear'
  // A result of the user's own provider can be late at its address: that it is lost is told in place of the provider's status.
  if (isEndOfTaskStatus(told) || (isCloudTask(state) && isEndOfTask(code))) return 'settled'
  const wasCutOff = code === 'DESKTOP_GENERATION_INTERRUPTED'
  const taskId = readProviderTaskId(state)
  if (!isCloudTask(state)) {
    // A receipt has its id before the provider hears of anything: only what that has told since shows that it took the task.
    if (told === '' && (taskId === '' || taskId.startsWith(RECEIPT_PREFIX))) return wasCutOff ? 'unclear' : 'settled'
    return hasResumableOwnKeyTask(state) ? 'taken' : 'unclear'
  }
  if (taskId === '') return wasCutOff || told === RECOVERING_PROVIDER_STATUS ? 'unclear' : 'settled'
  // The cloud can be asked of any task whether it took it, unless it has refused the submission.
  return PREPARED.includes(told) && !UNANSWERED_CODES.has(code) ? 'settled' : 'taken'
}

/** Whether a failure's code says that nothing will come of its task any more. */
export const isEndOfTask = (code: string): boolean => END_CODES.includes(code)

/** The same for what its provider says of it. */
export const isEndOfTaskStatus = (providerStatus: unknown): boolean => ENDED.includes(readStatus(providerStatus))

/** The provider status to remember of a task of which, by this event, nothing will come any more. */
export function readTaskEnd({ provider, providerStatus, errorCode }: GenerationProgressEvent): string | undefined {
  if (isEndOfTaskStatus(providerStatus)) return providerStatus
  return provider === 'cloud' && isEndOfTask(toText(errorCode).toUpperCase()) ? TASK_GONE : undefined
}

const readStatus = (providerStatus: unknown) => toText(providerStatus).toLowerCase()

/** Whether a failed run is paid for and its result can still be fetched. */
export const canFetchPaidResult = (state: JsonRecord): boolean => readTaskStanding(state) === 'taken'

/** Whether a result may still come to the node, which must stay for it. */
export const awaitsResult = (state: JsonRecord): boolean => isGenerationRunning(state) || canFetchPaidResult(state)

/** How a device shows what another is generating. That one alone follows the task; this one may order it anew if the other is lost. */
export const ORDERED_ELSEWHERE = { status: 'failed', generationErrorCode: ON_OTHER_DEVICE } as const

/** The same as the error of a script or of a shot's prompt. */
export const TEXT_ORDERED_ELSEWHERE = `[${ON_OTHER_DEVICE}]`

export const isOrderedElsewhere = ({ status, generationErrorCode }: JsonRecord): boolean =>
  status === 'failed' && generationErrorCode === ON_OTHER_DEVICE

export function hasResumableOwnKeyTask(state: JsonRecord): boolean {
  const taskId = readProviderTaskId(state)
  // What a provider forgets is kept with a receipt where it couldn't be stored.
  return taskId !== '' && (taskId.startsWith(RECEIPT_PREFIX) || !forgetsMediaTasks(state.generationProvider))
}
