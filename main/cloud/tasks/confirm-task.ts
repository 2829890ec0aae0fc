import { type JsonRecord, readString } from '#schema/record-reading'
import type { CloudGenerationClient } from '../api/cloud-generation-client'
import {
  CloudGenerationError,
  hasCode,
  hasStatus,
  isTransientCloudHttpError,
  notSubmitted,
  unconfirmed,
} from '../api/cloud-generation-error'
import { readApiErrorCode } from '../api/error-answers'
import { closePreparedTask, getTask } from '../api/task-endpoints'
import type { CloudProgress } from './cloud-progress'

/** The longest unbroken outage that a run sits out. */
const TRANSPORT_RECOVERY_MAX_WAIT_MS = 300_000
const MAX_TRANSPORT_ATTEMPTS = 5
const STILL_OPEN = 'The original submission still requires confirmation.'

export function hasCloudTaskTransportRecoveryExpired(startedAt: number): boolean {
  return Date.now() - startedAt >= TRANSPORT_RECOVERY_MAX_WAIT_MS
}

/** For a request that tells what became of a task. It is repeated a few times over an unreliable network. */
export async function recoverIndeterminateCloudTaskRequest<Result>(
  client: CloudGenerationClient,
  request: () => Promise<Result>,
  onRetry: () => void,
): Promise<Result> {
  const startedAt = Date.now()
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await request()
    } catch (error) {
      const isSpent = () => attempt === MAX_TRANSPORT_ATTEMPTS || hasCloudTaskTransportRecoveryExpired(startedAt)
      if (!isTransientCloudHttpError(error) || isSpent()) throw error
      onRetry()
      await client.pause(client.config.degradedPollIntervalMs)
      if (isSpent()) throw error
    }
  }
}

/** Whether the task was prepared and never submitted. */
export async function isTaskPending(client: CloudGenerationClient, taskId: string, emit: CloudProgress): Promise<boolean> {
  const onRetry = () => emit({ stage: 'waiting_for_service', taskId, providerStatus: 'task_status_retry' })
  return (await recoverIndeterminateCloudTaskRequest(client, () => getTask(client, taskId), onRetry)).status === 'pending'
}

/** Returns only when the task turns out to have been submitted after all. */
export async function closeUnsubmittedCloudTask(client: CloudGenerationClient, taskId: string, emit: CloudProgress): Promise<void> {
  const close = () =>
    closePreparedTask(client, taskId).catch((error: unknown) => {
      throw hasCode(error, 'GENERATION_SUBMISSION_BUSY') || hasStatus(error, 404, 405) ? unconfirmed(STILL_OPEN) : error
    })
  const onRetry = () => emit({ stage: 'waiting_for_service', taskId, providerStatus: 'recovering' })
  const task = await recoverIndeterminateCloudTaskRequest(client, close, onRetry)
  if (task.id !== taskId) throw identityMismatch('Prepared task confirmation returned a different task.')
  if (readTaskErrorCode(task) === 'CLOUD_TASK_NOT_SUBMITTED') {
    throw notSubmitted('The unsubmitted task was safely closed. Start a new generation explicitly.')
  }
  if (task.status === 'pending') throw unconfirmed(STILL_OPEN)
}

export function readTaskErrorCode(task: JsonRecord): string | undefined {
  return readString(task, 'error_code') ?? readApiErrorCode(task.error_json)
}

export function identityMismatch(message: string): CloudGenerationError {
  return new CloudGenerationError(message, { code: 'CLOUD_TASK_IDENTITY_MISMATCH', retryable: false })
}
