import type { GenerationCancellationMode } from '#schema/generation/progress'
import type { CloudTaskCancellation } from '#schema/generation/results'
import { type JsonRecord, numberOr, readEnum, readString } from '#schema/record-reading'
import { apiPath, type CloudGenerationClient } from './cloud-generation-client'
import { CloudGenerationError, hasStatus, isUnanswered, notSubmitted, unconfirmed } from './cloud-generation-error'
import { canReach } from './fetch-with-timeout'

export interface TaskPlace {
  workspace_id: string
  target_type?: 'canvas_window'
  target_id?: string
}

export interface TaskPreparation extends TaskPlace {
  kind: 'image_generation' | 'video_generation' | 'script_generation'
  provider?: string
  idempotency_key: string
  input_json: JsonRecord
}

export interface AnsweredTask {
  id: string
  status: string
}

export function taskPlace(workspaceId: string, windowId: string | undefined): TaskPlace {
  return { workspace_id: workspaceId, ...(windowId && { target_type: 'canvas_window', target_id: windowId }) }
}

/** `what` names the answer in the failure for one without a task. */
export function readAnsweredTask(answer: JsonRecord, what: string): AnsweredTask {
  const id = readString(answer.task, 'id')
  if (!id) throw new CloudGenerationError(`${what} response did not include a task id.`)
  return { id, status: readString(answer.task, 'status') ?? '' }
}

/** The task is "pending" then, and costs nothing until it is submitted. */
export async function prepareTask(client: CloudGenerationClient, preparation: TaskPreparation): Promise<AnsweredTask> {
  const request = () => client.requestJson('POST', '/v1/generation-tasks', { ...preparation })
  return readAnsweredTask(await client.requestWithTransientRetry('Cloud generation task preparation', request), 'Cloud generation prepare')
}

/** Never repeated: a submission whose answer was lost may have been charged. */
export async function createMediaTask(client: CloudGenerationClient, kind: 'image' | 'video', body: JsonRecord): Promise<string> {
  if (!canReach(client.config.baseUrl)) throw notSubmitted('Network disconnected before generation submission.')
  return readAnsweredTask(await client.requestJson('POST', `/v1/generate/${kind}`, body), 'Cloud generation').id
}

export async function checkPreparedPrompt(client: CloudGenerationClient, taskId: string): Promise<void> {
  await client.requestJson('POST', apiPath`/v1/generation-tasks/${taskId}/prompt-preflight`, {}, 3000)
}

export function lockVideoInputQuote(client: CloudGenerationClient, taskId: string, quote: JsonRecord): Promise<JsonRecord> {
  return client.requestJson('POST', apiPath`/v1/generation-tasks/${taskId}/video-input-quote`, quote)
}

export async function verifyVideoReference(client: CloudGenerationClient, taskId: string, assetId: string): Promise<void> {
  try {
    await client.requestJson('POST', apiPath`/v1/generation-tasks/${taskId}/assets/${assetId}/verify-video`, undefined, 180_000)
  } catch (error) {
    if (!isUnanswered(error)) throw error
    throw new CloudGenerationError('Video verification is temporarily unavailable. No generation task was submitted.', {
      code: 'VIDEO_OPERATION_VERIFICATION_UNAVAILABLE',
      category: 'infrastructure',
      retryable: true,
    })
  }
}

export function getTask(client: CloudGenerationClient, taskId: string): Promise<JsonRecord> {
  return client.requestJson('GET', apiPath`/v1/generation-tasks/${taskId}`)
}

export function closePreparedTask(client: CloudGenerationClient, taskId: string): Promise<JsonRecord> {
  return client.requestJson('POST', apiPath`/v1/generation-tasks/${taskId}/close-prepared`)
}

export async function resumeTask(client: CloudGenerationClient, taskId: string, providerTaskId: string | undefined): Promise<void> {
  const payload = providerTaskId ? { provider_task_id: providerTaskId } : undefined
  await client.requestJson('POST', apiPath`/v1/generation-tasks/${taskId}/resume`, payload)
}

export async function cancelTask(client: CloudGenerationClient, taskId: string): Promise<CloudTaskCancellation> {
  const answer = await client.requestJson('POST', apiPath`/v1/generation-tasks/${taskId}/cancel`)
  return {
    taskId: readString(answer.task, 'id') ?? taskId,
    status: readString(answer.task, 'status') ?? 'canceled',
    cancellationMode: readCancellationMode(answer) ?? 'none',
    refundedCredits: Math.max(0, numberOr(answer.refunded_credits, 0)),
  }
}

export function readCancellationMode(answer: JsonRecord): GenerationCancellationMode | undefined {
  return readEnum(answer, ['cancel_refund', 'stop_waiting', 'none'], 'cancellation_mode')
}

/** The video task of a node's run. That the service doesn't know it proves nothing: the submission may still be on its way. */
export async function getRecoveryTask(client: CloudGenerationClient, runId: string, place: TaskPlace): Promise<JsonRecord> {
  const query = new URLSearchParams({ run_id: runId, kind: 'video_generation', ...place }).toString()
  try {
    return await client.requestJson('GET', `/v1/generation-tasks/recovery?${query}`)
  } catch (error) {
    throw hasStatus(error, 404) ? unconfirmed('The original submission cannot be confirmed yet. Do not create a replacement task.') : error
  }
}
