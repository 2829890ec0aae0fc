import type { ScriptGenerationRequest, VideoPromptBillingBatch, VideoPromptOptimizationRequest } from '#schema/generation/text-requests'
import type { JsonRecord } from '#schema/record-reading'
import { STORYBOARD_LANGUAGE_RULE } from '../../text-models'
import { apiPath, type CloudGenerationClient } from './cloud-generation-client'
import { CloudGenerationError, hasStatus } from './cloud-generation-error'
import { prepareTask, readAnsweredTask, taskPlace } from './task-endpoints'

// Older services lack the endpoints for scripts and prompts. They take the same work as a prepared task.

interface Payer {
  modelId: string
  workspaceId: string
}

export interface PromptTask extends Payer, Pick<VideoPromptOptimizationRequest, 'billingPurpose' | 'billingBatch'> {
  /** The same one never leads to a second task. */
  key: string
  userPrompt: string
  systemPrompt: string
}

/** The same key never leads to a second task. */
export async function createScriptTask(client: CloudGenerationClient, request: ScriptGenerationRequest & Payer, key: string) {
  const input = scriptTaskInput(request)
  const identity = { ...taskPlace(request.workspaceId, request.windowId), idempotency_key: key }
  try {
    const answer = await post(client, 'Cloud script generation submit', '/v1/generate/script', { ...input, ...identity })
    return readAnsweredTask(answer, 'Cloud script generation').id
  } catch (error) {
    if (!hasStatus(error, 404)) throw error
  }
  try {
    const preparation = { kind: 'script_generation', ...identity, input_json: { ...input, provider_locked: false } }
    const { id } = await postForTask(client, 'Cloud script generation prepare', '/v1/generation-tasks', preparation)
    return (await postForTask(client, 'Cloud script generation enqueue', apiPath`/v1/generation-tasks/${id}/enqueue`)).id
  } catch (error) {
    if (!(error instanceof CloudGenerationError && hasStatus(error, 404, 422))) throw error
    throw new CloudGenerationError(
      'Cloud script generation is not deployed on this backend. Deploy the backend that supports /v1/generate/script or script_generation tasks.',
      { httpStatus: error.httpStatus },
    )
  }
}

export async function createVideoPromptOptimizationTask(client: CloudGenerationClient, task: PromptTask): Promise<string> {
  const { billingPurpose, billingBatch: batch } = task
  const identity = { workspace_id: task.workspaceId, idempotency_key: task.key }
  const input = {
    model_id: task.modelId,
    provider_prompt: task.userPrompt,
    system_prompt: task.systemPrompt,
    billing_purpose: billingPurpose,
    ...(batch && { billing_batch_id: batch.id, billing_batch_item_id: batch.itemId, billing_batch_item_count: batch.itemCount }),
  }
  try {
    const answer = await post(client, 'Cloud video prompt optimization submit', '/v1/generate/video-prompt', { ...input, ...identity })
    const { id, status } = readAnsweredTask(answer, 'Cloud video prompt optimization')
    if (!hasEndedBadly(status)) return id
    return (await postForTask(client, 'Cloud video prompt optimization retry', apiPath`/v1/generation-tasks/${id}/retry`)).id
  } catch (error) {
    if (!hasStatus(error, 404)) throw error
  }
  // It would be charged as a whole script.
  if (billingPurpose === 'video_prompt_polish') {
    throw new CloudGenerationError(
      'Video prompt polish pricing is not deployed on this backend. Deploy the backend that supports dedicated prompt polish billing.',
      { httpStatus: 404 },
    )
  }
  const input_json = { operation: 'video_prompt_optimization', ...input, provider_locked: false, options: {} }
  const { id, status } = await prepareTask(client, { kind: 'script_generation', ...identity, input_json })
  if (['succeeded', 'queued', 'submitted', 'processing'].includes(status)) return id
  const path = apiPath`/v1/generation-tasks/${id}/${hasEndedBadly(status) ? 'retry' : 'enqueue'}`
  return (await postForTask(client, 'Cloud video prompt optimization enqueue', path)).id
}

export async function reserveVideoPromptBatch(client: CloudGenerationClient, batch: VideoPromptBillingBatch, workspaceId: string) {
  const body = { batch_id: batch.id, item_count: batch.itemCount, workspace_id: workspaceId }
  const answer = await post(client, 'Cloud video prompt batch credit reservation', '/v1/video-prompt-batches/reserve', body)
  if (answer.batch_id !== batch.id || typeof answer.credits_charged !== 'number') {
    throw new CloudGenerationError('Cloud prompt batch reservation response was invalid.')
  }
}

export async function refundUnusedVideoPromptBatch(client: CloudGenerationClient, batchId: string): Promise<void> {
  await post(client, 'Cloud video prompt batch unused reservation refund', apiPath`/v1/video-prompt-batches/${batchId}/refund-if-unused`)
}

function scriptTaskInput(request: ScriptGenerationRequest & Payer): JsonRecord {
  const { responseMode, readerLanguage } = request
  // The service's locales are Chinese and English.
  const language = readerLanguage && STORYBOARD_LANGUAGE_RULE[readerLanguage]
  return {
    model_id: request.modelId,
    prompt: [request.prompt, language].filter(Boolean).join('\n\n'),
    source_text: request.sourceText ?? '',
    locale: request.locale ?? 'zh',
    shot_planning_mode: request.shotPlanningMode,
    target_duration_seconds: request.targetDurationSeconds,
    minimum_shot_count: request.minimumShotCount,
    maximum_shot_count: request.maximumShotCount,
    target_shot_count: request.targetShotCount,
    target_shot_duration_seconds: request.targetShotDurationSeconds,
    world_context: request.worldContext ?? {},
    options: {
      response_mode: responseMode,
      storyboard_pacing_contract: !responseMode || responseMode === 'text_parallel_pipeline' ? 'structured_timeline_v1' : undefined,
      generation_duration_cap_seconds: request.generationDurationCapSeconds,
      pacing_shot_seconds: request.pacingShotSeconds,
      pacing_scene_seconds: request.pacingSceneSeconds,
    },
  }
}

const hasEndedBadly = (status: string) => status === 'failed' || status === 'canceled'

function post(client: CloudGenerationClient, operationName: string, path: string, body?: JsonRecord): Promise<JsonRecord> {
  return client.requestWithTransientRetry(operationName, () => client.requestJson('POST', path, body))
}

async function postForTask(client: CloudGenerationClient, operationName: string, path: string, body?: JsonRecord) {
  return readAnsweredTask(await post(client, operationName, path, body), operationName)
}
