import { normalizeGenerationError } from '#schema/generation/generation-error'
import type { GenerationStage } from '#schema/generation/progress'
import { type JsonRecord, readBoolean, readString, toRecord } from '#schema/record-reading'
import type { CloudGenerationClient } from '../api/cloud-generation-client'
import { CloudGenerationError, CloudTaskEndedError, isTransientCloudHttpError, unconfirmed } from '../api/cloud-generation-error'
import { readApiErrorMessage } from '../api/error-answers'
import { getTask, readCancellationMode, resumeTask } from '../api/task-endpoints'
import type { CloudProgress } from './cloud-progress'
import { hasCloudTaskTransportRecoveryExpired, readTaskErrorCode } from './confirm-task'
import type { CloudTaskPollController } from './poll-controller'

export interface CompletedCloudTask {
  id: string
  modelId?: string
  modelName?: string
  outputJson: JsonRecord
}

const RESUME_INTERVAL_MS = 60_000
const STATUS_UNKNOWN = 'Cloud task status could not be confirmed. Check the network and resume the original task.'

const PROGRESS_STAGES: Readonly<Record<string, GenerationStage>> = {
  waiting_capacity: 'waiting_for_capacity',
  provider_status_unknown: 'waiting_for_service',
  artifact_persisting: 'storing',
  artifacts_persisted: 'storing',
  syncing_asset: 'storing',
  preparing_assets: 'submitted',
  registering_assets: 'submitted',
  submitting: 'submitted',
  provider_submitted: 'submitted',
}

/** Reads the task until it ends, however long that takes, and sits out outages of up to five minutes. */
export async function waitForCloudTask(
  client: CloudGenerationClient,
  taskId: string,
  emit: CloudProgress,
  controller: CloudTaskPollController,
): Promise<CompletedCloudTask> {
  const { pollIntervalMs, degradedPollIntervalMs, maxPollAttempts, maxConsecutiveTransientPollErrors } = client.config
  const resumeIfStuck = createResumer(client, taskId)
  let outage: { since: number; failures: number } | undefined
  controller.track(taskId)
  try {
    for (let pollAttempt = 1; ; pollAttempt += 1) {
      const task = await getTask(client, taskId).catch((error: unknown) =>
        isTransientCloudHttpError(error) ? error : Promise.reject(error),
      )
      let isDegraded = pollAttempt > maxPollAttempts
      if (task instanceof CloudGenerationError) {
        outage ??= { since: Date.now(), failures: 0 }
        if (hasCloudTaskTransportRecoveryExpired(outage.since)) {
          emit({ stage: 'failed', taskId, errorCode: 'CLOUD_REQUEST_TIMEOUT', errorMessage: STATUS_UNKNOWN, retryable: true })
          throw unconfirmed(STATUS_UNKNOWN)
        }
        outage.failures += 1
        isDegraded ||= outage.failures >= maxConsecutiveTransientPollErrors
        const providerStatus = `http_${task.httpStatus ?? 'unanswered'}`
        emit({ stage: isDegraded ? 'waiting_for_service' : 'polling', taskId, providerStatus, pollAttempt })
      } else {
        outage = undefined
        const completed = examine(task, (report) => emit({ ...report, taskId, pollAttempt }))
        if (completed) return { id: taskId, ...completed }
        await resumeIfStuck(task)
      }
      await controller.wait(taskId, () => client.pause(isDegraded ? degradedPollIntervalMs : pollIntervalMs))
    }
  } finally {
    controller.release(taskId)
  }
}

/** Reports the task's state. Gives nothing while it is running, and throws when it has failed. */
function examine(task: JsonRecord, emit: CloudProgress): Omit<CompletedCloudTask, 'id'> | undefined {
  const [status, modelId, code] = [readString(task, 'status'), readString(task, 'model_id'), readTaskErrorCode(task)]
  const refundable = task.refundable_credits
  emit({
    stage: PROGRESS_STAGES[readString(task, 'stage') ?? ''] ?? 'polling',
    cancellationMode: readCancellationMode(task),
    refundableCredits: typeof refundable === 'number' && Number.isInteger(refundable) && refundable >= 0 ? refundable : undefined,
    providerStatus: status,
  })
  if (status === 'succeeded') return { modelId, modelName: readString(task, 'model_name'), outputJson: toRecord(task.output_json) }
  if (status !== 'failed' && status !== 'canceled' && code !== 'PROVIDER_RECOVERY_EXHAUSTED') return undefined

  const errorDetail = readString(task.error_json, 'detail')
  const failure = normalizeGenerationError({
    code: code ?? (status === 'canceled' ? 'GENERATION_TASK_CANCELED' : undefined),
    message: readString(task, 'message') ?? readApiErrorMessage(task.error_json) ?? `Cloud generation task ${status ?? ''}.`,
    retryable: readBoolean(task, 'retryable'),
    detail: errorDetail,
  })
  const { message: errorMessage, code: errorCode, retryable } = failure
  emit({ stage: 'failed', modelId, providerStatus: status ?? 'running', errorMessage, errorDetail, errorCode, retryable })
  throw new CloudTaskEndedError(errorMessage, failure)
}

/** The service can lose sight of its provider's task, and looks for it again when it is asked to. */
function createResumer(client: CloudGenerationClient, taskId: string) {
  let nextAt = 0
  return async (task: JsonRecord) => {
    if (Date.now() < nextAt || !shouldResumeCloudGenerationTask(task)) return
    nextAt = Date.now() + RESUME_INTERVAL_MS
    try {
      await resumeTask(client, taskId, readString(task, 'provider_task_id'))
    } catch (error) {
      // A refusal says nothing of the task, which is paid for: only its status does.
      if (!isTransientCloudHttpError(error)) nextAt = Infinity
    }
  }
}

function shouldResumeCloudGenerationTask(task: JsonRecord): boolean {
  const code = readTaskErrorCode(task)
  if (task.status !== 'submitted' || code === 'PROVIDER_SUBMISSION_UNKNOWN') return false
  const isAvailable = readBoolean(task, 'resume_available')
  if (isAvailable !== undefined) return isAvailable && readString(task, 'provider_task_id') !== undefined
  return task.stage === 'provider_status_unknown' || code === 'PROVIDER_STATUS_UNKNOWN'
}
