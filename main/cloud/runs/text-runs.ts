import { randomUUID } from 'node:crypto'
import { DEFAULT_CLOUD_SCRIPT_MODEL_ID } from '#schema/generation/cloud-model-choice'
import type { ProgressListener } from '#schema/generation/progress'
import type {
  ScriptGenerationResult,
  SpreadsheetColumnAnalysisResult,
  TextModelResult,
  TextModelUsage,
  VideoPromptOptimizationResult,
} from '#schema/generation/results'
import type {
  ScriptGenerationRequest,
  SpreadsheetColumnAnalysisRequest,
  TextModelRequest,
  VideoPromptBillingBatch,
  VideoPromptOptimizationRequest,
} from '#schema/generation/text-requests'
import { readNotShown } from '#schema/prompts/writing/not-shown'
import { prepareOptimizedVideoPrompt } from '#schema/prompts/writing/optimized-video-prompt'
import { findVideoPromptSourceShot } from '#schema/prompts/timeline/timed-video-prompt'
import {
  buildVideoPromptPolishRequest,
  preparePolishedVideoPrompt,
  VIDEO_PROMPT_POLISH_SYSTEM_PROMPT,
} from '#schema/prompts/video/video-prompt-polish'
import { isRecord, readString, toRecord, toSnakeCase, toText } from '#schema/record-reading'
import { settleAssetNames } from '#schema/scripts/assets/settle-asset-names'
import {
  buildVideoPromptOptimizationRequest,
  VIDEO_PROMPT_OPTIMIZATION_SYSTEM_PROMPT,
} from '#schema/scripts/prompt-sources/video-prompt-optimization'
import { prepareVideoPromptSourceInput } from '#schema/scripts/prompt-sources/video-prompt-source'
import { readSpreadsheetColumnMapping } from '../../text-models'
import { CloudGenerationError } from '../api/cloud-generation-error'
import { createScriptTask, createVideoPromptOptimizationTask } from '../api/text-task-endpoints'
import { readMeasure } from '../results/generated-assets'
import { createCloudProgress } from '../tasks/cloud-progress'
import type { CompletedCloudTask } from '../tasks/wait-for-task'
import { beginCloudRun, type CloudRun, type CloudServices, followTask } from './cloud-run'
import { type PromptBillingBatches, tellUnusedItem } from './prompt-batches'
import { readGeneratedScript, readScriptShotGroupingPlan } from './read-script'

/** The stages that a script's card knows. */
const SCRIPT_STAGES = ['submitted', 'polling', 'failed']

/** With a task id it follows that task, and submits nothing. */
export async function generateCloudScript(
  services: CloudServices,
  request: ScriptGenerationRequest,
  onProgress?: ProgressListener,
): Promise<ScriptGenerationResult> {
  const run = beginCloudRun(services, request)
  const modelId = chooseModel(run, request)
  const emit = createCloudProgress('script', request, modelId, onProgress)
  // What the world has come to hold since makes no other order of it.
  const { runId, cloudTaskId, worldContext: _world, cloudPricingVersions: _prices, ...order } = request
  const task = await orderOnce(run, { ...order, modelId }, toText(runId) || `script:${randomUUID()}`, async (key) => {
    const taskId = toText(cloudTaskId) || (await submitScript(run, { ...request, modelId }, key))
    services.unansweredOrders.noteTask(key, taskId)
    emit({ stage: 'submitted', taskId })
    return followTask(run, taskId, (report) => SCRIPT_STAGES.includes(report.stage) && emit(report))
  })
  return {
    ...receiptOf(task, modelId),
    generatedAt: new Date().toISOString(),
    script: settleAssetNames(readGeneratedScript(task.outputJson), request.sourceText || request.prompt),
    ...(request.responseMode === 'script_shot_grouping' && { shotGroupingPlan: readScriptShotGroupingPlan(task.outputJson) }),
  }
}

export async function analyzeCloudSpreadsheetColumns(
  services: CloudServices,
  request: SpreadsheetColumnAnalysisRequest,
): Promise<SpreadsheetColumnAnalysisResult> {
  const run = beginCloudRun(services, request)
  const modelId = chooseModel(run, request)
  const order = {
    prompt: 'Map the supplied spreadsheet columns without changing cell content.',
    sourceText: JSON.stringify(request.columns.map(({ index, label, samples }) => ({ index, label, samples }))),
    locale: request.locale,
    responseMode: 'spreadsheet_column_mapping',
    modelId,
  } as const
  const newKey = `spreadsheet-column-mapping:${randomUUID()}`
  const task = await orderOnce(run, order, newKey, async (key) => followTask(run, await submitScript(run, order, key)))
  const proposal = task.outputJson.spreadsheet_column_mapping
  if (!isRecord(proposal)) throw new CloudGenerationError('Cloud spreadsheet column mapping task succeeded without a mapping object.')
  return { ...receiptOf(task, modelId), analyzedAt: new Date().toISOString(), ...readSpreadsheetColumnMapping(proposal, request.columns) }
}

export async function optimizeCloudVideoPrompt(
  services: CloudServices,
  batches: PromptBillingBatches,
  given: VideoPromptOptimizationRequest,
): Promise<VideoPromptOptimizationResult> {
  const run = beginCloudRun(services, given)
  const request = prepareVideoPromptSourceInput(given)
  const { billingPurpose, billingBatch } = request
  const isPolish = request.optimizationMode === 'polish'
  // A polish has one price, whatever model the user prefers.
  const modelId = isPolish ? DEFAULT_CLOUD_SCRIPT_MODEL_ID : chooseModel(run, request)
  const order = {
    ...{ modelId, workspaceId: run.ownership.workspaceId, billingPurpose, billingBatch },
    userPrompt: isPolish ? buildVideoPromptPolishRequest(request) : buildVideoPromptOptimizationRequest(request),
    systemPrompt: isPolish ? VIDEO_PROMPT_POLISH_SYSTEM_PROMPT : VIDEO_PROMPT_OPTIMIZATION_SYSTEM_PROMPT,
  }
  const submit = (key: string) => services.connection.submitTask(() => createVideoPromptOptimizationTask(run.client, { ...order, key }))
  async function composeInBatch(batch: VideoPromptBillingBatch) {
    const submitItem = () => submit(`video-prompt-batch:${batch.id}:${batch.itemId}`)
    if (billingPurpose !== 'script_prompt_batch') return followTask(run, await submitItem())
    return followTask(run, await batches.submitItem(run, batch, submitItem)).catch(tellUnusedItem)
  }
  const compose = async (key: string) => followTask(run, await submit(key))
  const task = await (billingBatch ? composeInBatch(billingBatch) : orderOnce(run, order, `video-prompt:${randomUUID()}`, compose))
  const { prompt: written, ...read } = readNotShown(toText(task.outputJson.prompt), order.userPrompt)
  if (!written) throw new CloudGenerationError('Cloud video prompt optimization task succeeded without a prompt.')
  return {
    ...receiptOf(task, modelId),
    optimizedAt: readString(task.outputJson, 'optimized_at') ?? new Date().toISOString(),
    prompt: isPolish
      ? preparePolishedVideoPrompt(written, request)
      : prepareOptimizedVideoPrompt(written, findVideoPromptSourceShot(request)),
    ...read,
  }
}

function chooseModel({ client }: CloudRun, { modelId }: TextModelRequest): string {
  return toText(modelId) || client.config.scriptModelId
}

function submitScript({ services, client, ownership }: CloudRun, request: ScriptGenerationRequest & { modelId: string }, key: string) {
  return services.connection.submitTask(() => createScriptTask(client, { ...request, workspaceId: ownership.workspaceId }, key))
}

/** What was ordered before, by the same account, and hasn't arrived is fetched under its first key. */
function orderOnce<Result>({ services, client }: CloudRun, order: object, newKey: string, work: (key: string) => Promise<Result>) {
  return services.unansweredOrders.carryOut({ ...order, ownerId: client.config.ownerId }, newKey, work)
}

function receiptOf({ modelName, modelId, outputJson }: CompletedCloudTask, requestedModelId: string): TextModelResult {
  const told = toRecord(outputJson.usage)
  const usage: TextModelUsage = {}
  for (const key of ['promptTokens', 'completionTokens', 'totalTokens'] as const) {
    const count = readMeasure(told[toSnakeCase(key)]) ?? readMeasure(told[key])
    if (count !== null) usage[key] = count
  }
  return { provider: 'cloud', model: modelName ?? modelId ?? requestedModelId, ...(Object.keys(usage).length > 0 && { usage }) }
}
