import type { CanvasWindow } from '#schema/canvas/canvas-document'
import {
  canDesktopUiCancelBeforeSubmission,
  canFetchPaidResult,
  type TaskRecoveryPhase,
  getTaskRecoveryPhase,
  getImageGenerationTaskData,
  hasPendingAssetMaterialization,
  isAssetMaterializationRetry,
  isDesktopMcpGeneration,
  isOrderedElsewhere,
} from '#schema/canvas/generation-state/index'
import {
  asNode,
  type ImageGenerationData,
  type MediaGenerationState,
  type ScriptData,
  type VideoGenerationData,
} from '#schema/canvas/node-data'
import { type JsonRecord, readString, toText } from '#schema/record-reading'
import type { GenerationTaskReference } from '../../workbench/features/generation-task-slot'

export type GenerationTaskStatus = 'queued' | 'running' | 'succeeded' | 'failed' | 'canceled'

/** One row of the monitor. */
export interface CanvasGenerationTask extends GenerationTaskReference {
  id: string
  title: string
  prompt: string
  status: GenerationTaskStatus
  /** When the task came into its status. */
  time: string | undefined
  stage?: string | undefined
  provider?: string | undefined
  providerStatus?: string | undefined
  taskId: string | undefined
  cancellationMode: string | undefined
  refundableCredits: number | undefined
  attempt?: number | undefined
  error: string | undefined
  errorCode: string | undefined
  errorDiagnostics?: JsonRecord | undefined
  referenceCount?: number | undefined
  recoveryPhase?: TaskRecoveryPhase | undefined
  assetSaveState?: 'saving' | 'pending' | undefined
  resumesExistingTask: boolean
  canRetry: boolean
  canStop: boolean
  canCancelBeforeSubmission: boolean
}

const STATUSES = new Map<unknown, GenerationTaskStatus>([
  ['queued', 'queued'],
  ['generating', 'running'],
  ['processing', 'running'],
  ['complete', 'succeeded'],
  ['succeeded', 'succeeded'],
  ['failed', 'failed'],
])

/** A changed node is another record, so a progress event works out one task anew and leaves the others as they are. */
const known = new WeakMap<CanvasWindow, CanvasGenerationTask | undefined>()

/** In the order of the document. */
export function collectGenerationTasks(windows: readonly CanvasWindow[]): CanvasGenerationTask[] {
  return windows.flatMap((window) => {
    if (!known.has(window)) known.set(window, toTask(window))
    return known.get(window) ?? []
  })
}

/** What goes on comes first, then what needs the user; the latest first within each. */
export function compareGenerationTasks(first: CanvasGenerationTask, second: CanvasGenerationTask): number {
  const rank = (task: CanvasGenerationTask) => (isActiveTask(task) ? 0 : task.status === 'failed' || task.assetSaveState ? 1 : 2)
  return rank(first) - rank(second) || (second.time ?? '').localeCompare(first.time ?? '')
}

export const isActiveTask = ({ status }: CanvasGenerationTask) => status === 'queued' || status === 'running'

/** The generation itself has failed, not only the saving of its result. */
export const hasGenerationFailed = ({ status, assetSaveState }: CanvasGenerationTask) => status === 'failed' && !assetSaveState

/** A video that was left in the queue waits for the user, and is not under way. */
export function countGenerationTasks(tasks: readonly CanvasGenerationTask[], leftQueued?: ReadonlyMap<string, string | undefined>) {
  const isLeft = ({ status, windowId, time }: CanvasGenerationTask) =>
    status === 'queued' && leftQueued?.has(windowId) && leftQueued.get(windowId) === time
  const failed = tasks.filter((task) => hasGenerationFailed(task) && !task.resumesExistingTask)
  return { active: tasks.filter((task) => isActiveTask(task) && !isLeft(task)).length, failed: failed.length, total: tasks.length }
}

function toTask(window: CanvasWindow): CanvasGenerationTask | undefined {
  const [image, video, script] = [getImageGenerationTaskData(window), asNode(window, 'video-generation'), asNode(window, 'script')]
  if (isOrderedElsewhere(image ?? video?.data ?? {})) return undefined
  if (image) return toImageTask(window, image)
  return video ? toVideoTask(window, video.data) : script && toScriptTask(window, script.data)
}

function toImageTask(window: CanvasWindow, data: ImageGenerationData): CanvasGenerationTask | undefined {
  const status = STATUSES.get(data.status)
  if (!status) return undefined
  const task = toMediaTask(window, 'image', data, status)
  const assetSaveState = isAssetMaterializationRetry(data) ? 'saving' : hasPendingAssetMaterialization(data) ? 'pending' : undefined
  return {
    ...task,
    attempt: data.generationPollAttempt,
    referenceCount: data.manualReferenceImages?.length,
    assetSaveState,
    canRetry: task.canRetry || assetSaveState === 'pending',
    canStop: task.canStop && typeof data.generationSource?.mcpTaskId !== 'string',
  }
}

function toVideoTask(window: CanvasWindow, data: VideoGenerationData): CanvasGenerationTask | undefined {
  const status = data.generationCanceledAt && toText(data.generationRunId).startsWith('canceled-') ? 'canceled' : STATUSES.get(data.status)
  if (!status) return undefined
  const task = toMediaTask(window, 'video', data, status)
  // Nobody can say yet what stopping would cost.
  const isUndecided =
    status === 'running' && data.generationCanCancelBeforeSubmission === undefined && data.generationStage === 'uploading_references'
  return {
    ...task,
    provider: data.generationProvider,
    referenceCount: data.generationReferenceMediaCount,
    canStop: task.canStop && !isUndecided,
  }
}

function toMediaTask(
  window: CanvasWindow,
  kind: 'image' | 'video',
  data: MediaGenerationState,
  status: GenerationTaskStatus,
): CanvasGenerationTask {
  const { queuedAt: queued, startedAt: running, completedAt: succeeded, failedAt: failed, generationCanceledAt: canceled } = data
  const prompt = toText(data.prompt)
  const resumesExistingTask = canFetchPaidResult(data)
  const described = describeRun(window, data)
  return {
    ...described,
    canCancelBeforeSubmission: described.canCancelBeforeSubmission || canDesktopUiCancelBeforeSubmission(data),
    ...{ kind, status, prompt, resumesExistingTask },
    id: `${window.id}:${data.generationRunId ?? queued ?? kind}`,
    time: { queued, running, succeeded, failed, canceled }[status],
    stage: data.generationStage,
    providerStatus: data.generationProviderStatus,
    taskId: data.generationTaskId,
    error: data.generationError,
    errorDiagnostics: data.generationErrorDiagnostics,
    recoveryPhase: getTaskRecoveryPhase(data),
    canRetry: status === 'failed' && (resumesExistingTask || prompt !== ''),
    canStop: (status === 'queued' || status === 'running') && !isDesktopMcpGeneration(data),
  }
}

function toScriptTask(window: CanvasWindow, data: ScriptData): CanvasGenerationTask | undefined {
  const status = STATUSES.get(data.status)
  if (!status) return undefined
  return {
    ...describeRun(window, data),
    kind: 'script',
    status,
    id: `${window.id}:${data.generationRunId ?? data.generatedAt ?? 'script'}`,
    prompt: toText(data.prompt) || toText(data.script?.summary),
    time: status === 'queued' ? undefined : status === 'succeeded' ? data.generatedAt : data.generationStartedAt,
    provider: readString(data, 'provider'),
    taskId: data.taskId,
    error: data.error,
    resumesExistingTask: false,
    canCancelBeforeSubmission: data.generationCancellationMode === 'cancel_refund' || (status === 'queued' && !data.taskId),
    canRetry: status === 'failed',
    canStop: status === 'queued' || status === 'running',
  }
}

function describeRun({ id, title }: CanvasWindow, data: MediaGenerationState | ScriptData) {
  return {
    windowId: id,
    title,
    runId: data.generationRunId,
    errorCode: data.generationErrorCode,
    cancellationMode: data.generationCancellationMode,
    refundableCredits: data.generationRefundableCredits,
    canCancelBeforeSubmission: data.generationCancellationMode === 'cancel_refund',
  }
}
