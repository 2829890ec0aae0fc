import { failureMessage, normalizeGenerationError } from '#schema/generation/generation-error'
import type { VideoGenerationRequest } from '#schema/generation/media-requests'
import type { ProgressListener } from '#schema/generation/progress'
import type { GeneratedVideoAsset } from '#schema/generation/results'
import { isVideoUpscaleModel } from '#schema/generation/upscale-models'
import { type JsonRecord, readString, toText } from '#schema/record-reading'
import type { LocalGenerationTask } from '#schema/records/generation-task'
import type { LocalStore } from '../../store'
import { CloudGenerationError, notSubmitted, unconfirmed } from '../api/cloud-generation-error'
import { getRecoveryTask, getTask, type TaskPlace, taskPlace } from '../api/task-endpoints'
import { createCloudProgress } from '../tasks/cloud-progress'
import { identityMismatch, recoverIndeterminateCloudTaskRequest } from '../tasks/confirm-task'
import { canceledBeforeSubmission, GenerationSubmissionControl } from '../tasks/submission'
import { beginMediaRun, type CloudServices, followTask, type MediaRun } from './cloud-run'
import { executeVideoGeneration, materializeCloudVideoTask } from './video-run'

/** Makes of a request as it was recorded the one that its run would have sent. */
export type PrepareRecordedRequest = (recorded: JsonRecord) => Promise<VideoGenerationRequest>

/**
 * Finds the task of a node's run and brings it to its end. It never makes a task: the most it submits is one that the run had
 * prepared. Every failure is also an event, since only that tells the node whether asking again can help.
 */
export async function recoverVideo(
  services: CloudServices,
  request: VideoGenerationRequest,
  onProgress: ProgressListener,
  prepareRecorded: PrepareRecordedRequest,
): Promise<GeneratedVideoAsset> {
  let isFailureTold = false
  const listener: ProgressListener = (event) => {
    isFailureTold = event.stage === 'failed'
    onProgress({ ...event, canCancelBeforeSubmission: false })
  }
  try {
    return await findAndFinish(services, request, listener, prepareRecorded)
  } catch (error) {
    const { code: errorCode, retryable, detail: errorDetail } = normalizeGenerationError(error)
    const emit = createCloudProgress('video', request, request.cloudModelId, listener)
    if (!isFailureTold) emit({ stage: 'failed', errorCode, errorMessage: failureMessage(error), errorDetail, retryable })
    throw error
  }
}

/** For a task that an outside agent started. One that was never submitted stays so. */
export async function recoverPersistedMcpVideo(services: CloudServices, receipt: LocalGenerationTask, onProgress: ProgressListener) {
  const taskId = receipt.providerTaskId
  if (!taskId?.startsWith('gentask_') || !isOwnOpenReceipt(services.store, receipt)) {
    throw identityMismatch('The original cloud task receipt does not match this account.')
  }
  const request: VideoGenerationRequest = {
    ...receipt.input,
    prompt: toText(receipt.input.prompt),
    runId: receipt.id,
    workspaceId: receipt.workspaceId,
  }
  const run = beginMediaRun(services, 'video', request, onProgress)
  const task = await getTask(run.client, taskId)
  const { workspaceId } = run.ownership
  if (task.id !== taskId || task.kind !== 'video_generation' || (task.workspace_id ?? workspaceId) !== workspaceId) {
    throw identityMismatch('The original cloud task identity is inconsistent.')
  }
  if (task.status === 'pending') throw notSubmitted('The original task was not submitted and no credits were charged.')
  return finish(run, request, taskId)
}

async function findAndFinish(
  services: CloudServices,
  request: VideoGenerationRequest,
  onProgress: ProgressListener,
  prepareRecorded: PrepareRecordedRequest,
): Promise<GeneratedVideoAsset> {
  const run = beginMediaRun(services, 'video', request, onProgress)
  const [runId, windowId] = [toText(request.runId), toText(request.windowId)]
  if (!runId || !windowId) {
    const facts = { code: 'CLOUD_TASK_IDENTITY_MISSING', retryable: false }
    throw new CloudGenerationError('Cloud video recovery requires the original run and node ids.', facts)
  }
  const knownId = toText(request.cloudTaskId ?? request.resumeTaskId) || undefined
  const place = taskPlace(run.ownership.workspaceId, windowId)
  const task = await recoverIndeterminateCloudTaskRequest(
    run.client,
    () => getRecoveryTask(run.client, runId, place),
    () => run.emit({ stage: 'waiting_for_service', taskId: knownId, providerStatus: 'task_recovery_retry' }),
  )
  const taskId = readString(task, 'id')
  if (!taskId || taskId !== (knownId ?? taskId) || !belongsToRun(task, runId, place)) {
    throw identityMismatch('The recovered cloud task does not match this video node and generation run.')
  }
  if (task.status !== 'pending') {
    run.emit({ stage: 'submitted', taskId })
    return finish(run, request, taskId)
  }
  // Should its submission be refused now, nothing was taken.
  run.emit({ stage: 'waiting_for_service', taskId, providerStatus: 'pending' })
  const original = await prepareRecorded(findRecordedRequest(services.store, { taskId, runId, windowId }))
  const completion = { ...original, workspaceId: request.workspaceId ?? original.workspaceId, cloudTaskId: taskId }
  return executeVideoGeneration(services, completion, onProgress, new GenerationSubmissionControl())
}

/** A task keeps the key of its preparation until it is submitted. */
function belongsToRun(task: JsonRecord, runId: string, place: TaskPlace): boolean {
  const isUnsubmitted = task.status === 'pending' || (task.status === 'failed' && task.error_code === 'CLOUD_TASK_NOT_SUBMITTED')
  const hasKey = task.idempotency_key === runId || (isUnsubmitted && task.idempotency_key === `${runId}:prepare-video`)
  return hasKey && task.kind === 'video_generation' && Object.entries(place).every(([field, value]) => task[field] === value)
}

function findRecordedRequest(store: LocalStore, { taskId, runId, windowId }: Record<'taskId' | 'runId' | 'windowId', string>): JsonRecord {
  const ofRun = store.tasks
    .listGenerationTasks({ kind: 'video' })
    .filter(({ input }) => input.runId === runId && input.windowId === windowId)
  if (ofRun.some(({ cancelRequested }) => cancelRequested)) throw canceledBeforeSubmission()
  // Earlier recoveries are recorded too, without the references.
  const originals = ofRun.filter(({ input }) => !input.cloudRecoveryOnly && !input.cloudTaskId && !input.resumeTaskId)
  const recorded = originals.find(({ providerTaskId }) => providerTaskId === taskId) ?? originals[0]
  if (recorded && toText(recorded.input.prompt)) return recorded.input
  throw unconfirmed(
    'The prepared video task is still open, but its original submission input is unavailable. Retry after the original task state is restored.',
  )
}

/** The interface recovers its own runs. */
function isOwnOpenReceipt(store: LocalStore, receipt: LocalGenerationTask): boolean {
  const { userId } = store.getAccessContext()
  const current = store.tasks.getGenerationTask(receipt.id)
  const isOwn = userId !== null && receipt.actorId === userId && (receipt.billingOwnerId ?? userId) === userId
  const isAgentVideo = receipt.kind === 'video' && receipt.input.generationMode === 'cloud' && receipt.input.surface !== 'desktop_ui'
  return isOwn && isAgentVideo && current?.providerTaskId === receipt.providerTaskId && !current.cancelRequested && !receipt.cancelRequested
}

async function finish(run: MediaRun, request: VideoGenerationRequest, taskId: string): Promise<GeneratedVideoAsset> {
  const task = await followTask(run, taskId, run.emit)
  const isEnhancement = isVideoUpscaleModel(task.modelId) && request.generationSource?.source === 'canvas_media_upscale'
  const source = isEnhancement ? 'canvas_media_upscale' : 'cloud_video_generation_recovery'
  return materializeCloudVideoTask(run, request, task, { source, runId: request.runId })
}
