import type { ScriptData } from '#schema/canvas/node-data'
import type { GenerationProgressEvent } from '#schema/generation/progress'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import { getScriptAssetPreparationStatus } from '../materialization/script-asset-links'

export interface ScriptGenerationFailure {
  error: string
  errorCode?: string | undefined
}

export const NO_SCRIPT_RUN = {
  generationRunId: undefined,
  generationStartedAt: undefined,
  interruptedCloudRun: undefined,
  taskId: undefined,
  generationProviderStatus: undefined,
  generationPollAttempt: undefined,
  writtenShotCount: undefined,
  generationCancellationMode: undefined,
  generationRefundableCredits: undefined,
  generationErrorCode: undefined,
  generationRetryable: undefined,
  error: undefined,
} as const satisfies ScriptData

/** A node that holds a script stays usable, and doesn't keep the failure. */
export function getScriptGenerationFailureState(data: ScriptData, { error, errorCode }: ScriptGenerationFailure): ScriptData {
  const { script, assetPreparationStatus, generationRetryable } = data
  if (!script) return { ...NO_SCRIPT_RUN, status: 'failed', error, generationErrorCode: errorCode, generationRetryable }
  const preparation = assetPreparationStatus === 'processing' && { assetPreparationStatus: getScriptAssetPreparationStatus(script) }
  return { ...NO_SCRIPT_RUN, status: 'succeeded', ...preparation }
}

/** A failure is written when the request itself fails, which always follows. */
export function describeScriptProgress(event: GenerationProgressEvent): ScriptData {
  return {
    // Without it a run can't be taken up again, and not every event repeats it.
    ...(event.taskId && { taskId: event.taskId }),
    generationCancellationMode: event.cancellationMode,
    generationRefundableCredits: event.refundableCredits,
    generationProviderStatus: event.providerStatus,
    generationPollAttempt: event.pollAttempt,
    writtenShotCount: event.writtenShotCount,
    generationErrorCode: event.errorCode,
    generationRetryable: event.retryable,
  }
}

/** Work of a text model on a script that exists. Each keeps the same set of fields in the node, under its own name. */
export type ScriptTask = 'shotGrouping' | 'spreadsheetAssetAudit'

export function describeTaskStart(task: ScriptTask, runId: string): JsonRecord {
  return { ...describeTaskEnd(task, 'processing'), [`${task}RunId`]: runId, [`${task}StartedAt`]: new Date().toISOString() }
}

export function describeTaskProgress(task: ScriptTask, event: GenerationProgressEvent): JsonRecord {
  return {
    ...(event.taskId && { [`${task}TaskId`]: event.taskId }),
    [`${task}ProviderStatus`]: event.providerStatus,
    [`${task}PollAttempt`]: event.pollAttempt,
    [`${task}Retryable`]: event.retryable,
  }
}

/** What the user has had done again by hand needs no import to go on with. */
export function describeTaskSuccess(task: ScriptTask, data: ScriptData): JsonRecord {
  const other = task === 'shotGrouping' ? data.spreadsheetAssetAuditStatus : data.shotGroupingStatus
  const isImportDone = other === 'succeeded' && toRecord(data.spreadsheetImportJob).status === 'failed'
  return { ...describeTaskEnd(task, 'succeeded'), ...(isImportDone && NO_SPREADSHEET_IMPORT) }
}

export const NO_SPREADSHEET_IMPORT = { spreadsheetImportJob: undefined, error: undefined } as const satisfies ScriptData

const TASK_RUN_FIELDS = ['RunId', 'StartedAt', 'TaskId', 'ProviderStatus', 'PollAttempt', 'Retryable']

export function describeTaskEnd(task: ScriptTask, status: ScriptData['shotGroupingStatus'], error?: string): JsonRecord {
  const cleared = Object.fromEntries(TASK_RUN_FIELDS.map((field) => [task + field, undefined]))
  return { ...cleared, [`${task}Status`]: status, [`${task}Error`]: error }
}
