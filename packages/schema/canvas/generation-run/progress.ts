import { normalizeGenerationError } from '../../generation/generation-error'
import type { GenerationProgressEvent } from '../../generation/progress'
import { setFields } from '../../production/set-fields'
import { compareGenerationStateOrder } from '../../records/generation-state-order'
import { isEqual } from '../../is-equal'
import { isEditInPlace, NO_FAILURE, readTaskStanding, setFailedEditAside, stoppedImageGenerationPatch } from '../generation-state/index'
import type { ImageGenerationData, VideoGenerationData } from '../node-data'
import type { MediaRun } from './media-run'

type Patch = ImageGenerationData & VideoGenerationData

/** They only say that the service hasn't confirmed the task yet. */
const CONFIRMATION_STATUSES = ['task_prepare_retry', 'task_submission_retry', 'task_status_retry']

/**
 * What an event changes in the state of its run; nothing when it is old or tells nothing new. It never completes a run: that
 * takes the result. An image is shown at once, though, and its run waits at the stage "complete".
 */
export function createProgressPatch(run: MediaRun, event: GenerationProgressEvent): Patch | undefined {
  const { state } = run
  if (state.generationProgressUpdatedAt && event.updatedAt < state.generationProgressUpdatedAt) return undefined
  const task = readTask(run, event)
  const told: Patch = { ...task, ...readOutcome(run, event, task) }
  const patch = isBehind(run, told) ? keepWhatCounts(run, told) : told
  const isNews = Object.entries(patch).some(([field, value]) => !isEqual(value, state[field as keyof typeof state]))
  return isNews ? { ...patch, generationProgressUpdatedAt: event.updatedAt } : undefined
}

/**
 * The end of a run that was sent, by the failure that its request was answered with. What was reported of its task before stays: it
 * decides whether the task is followed or ordered again, and an answer carries only a message.
 */
export function createFailurePatch({ kind, state }: MediaRun, error: string, code = state.generationErrorCode): Patch {
  if (kind === 'video' && state.superResolution?.phase === 'enhancing') return failedEnhancementPatch(state, error, code)
  const now = new Date().toISOString()
  const failure: Patch = {
    status: 'failed',
    failedAt: now,
    generationStage: 'failed',
    generationError: error,
    generationErrorCode: code,
    ...(kind === 'video' && { generationCanCancelBeforeSubmission: false }),
  }
  if (kind === 'video' || !isEditInPlace(state)) return failure
  if (!isFinal({ ...state, ...failure })) return { ...failure, ...setFailedEditAside(state) }
  // The picture is still there, and its node must not stay the one of a refused order. Only the message does.
  return { ...stoppedImageGenerationPatch(state, now), generationError: error, generationErrorCode: code }
}

/** Nothing was taken, and the same order would be refused again. */
const isFinal = (failed: Patch) =>
  readTaskStanding(failed) === 'settled' &&
  !(failed.generationRetryable ?? normalizeGenerationError({ code: failed.generationErrorCode, message: failed.generationError }).retryable)

/** A failed enhancement leaves the video that it was to enhance, and its plan what is known of its task. */
function failedEnhancementPatch(data: VideoGenerationData, error: string | undefined, errorCode: string | undefined): VideoGenerationData {
  return {
    ...NO_FAILURE,
    status: 'complete',
    completedAt: data.completedAt ?? new Date().toISOString(),
    generationStage: 'complete',
    generationCanCancelBeforeSubmission: false,
    superResolution: setFields({
      ...data.superResolution,
      phase: 'failed',
      error,
      errorCode,
      enhancementProviderStatus: data.generationProviderStatus,
    }),
  }
}

function isBehind({ state }: MediaRun, told: Patch): boolean {
  // Waiting for the service alternates with the other stages, whatever their order says.
  const alternates = [state.generationStage, told.generationStage].includes('waiting_for_service')
  if (told.imageBlobHash || (alternates && state.status === 'generating')) return false
  return compareGenerationStateOrder({ ...state, ...told }, state) < 0
}

/** Even from behind: without its task a paid run can't be found again, and a submitted one is no longer free to stop. */
function keepWhatCounts({ state }: MediaRun, told: Patch): Patch {
  if (state.status !== 'generating') return {}
  const { generationTaskId, generationProvider, generationCanCancelBeforeSubmission } = told
  return setFields({
    generationTaskId,
    generationProvider,
    generationProviderStatus: state.generationProviderStatus ?? told.generationProviderStatus,
    generationCanCancelBeforeSubmission: generationCanCancelBeforeSubmission === false ? false : undefined,
  })
}

function readTask(run: MediaRun, event: GenerationProgressEvent): Patch {
  const providerStatus = tellProviderStatus(event, run.state.generationProviderStatus)
  const isConfirmed = event.stage !== 'waiting_for_service' && CONFIRMATION_STATUSES.includes(providerStatus ?? '')
  const task: Patch = {
    ...setFields({
      generationTaskId: event.taskId,
      generationProvider: event.provider,
      generationCancellationMode: event.cancellationMode,
      generationRefundableCredits: event.refundableCredits,
      generationPollAttempt: event.pollAttempt,
    }),
    generationProviderStatus: isConfirmed ? undefined : providerStatus,
  }
  if (run.kind === 'image') return task
  const { superResolution: plan } = run.state
  const taskField = plan?.phase === 'generating_base' ? 'baseTaskId' : plan?.phase === 'enhancing' && 'enhancementTaskId'
  return {
    ...task,
    ...setFields({ generationReferenceImageCount: event.referenceImageCount, generationReferenceMediaCount: event.referenceMediaCount }),
    generationCanCancelBeforeSubmission: event.stage === 'failed' || event.stage === 'complete' ? false : event.canCancelBeforeSubmission,
    ...(taskField && event.taskId && { superResolution: { ...plan, [taskField]: event.taskId } }),
  }
}

/** Some providers tell nothing in words. That they took the task must be known all the same, should the run fail now. */
export function tellProviderStatus({ stage, providerStatus }: GenerationProgressEvent, known: string | undefined): string | undefined {
  if (providerStatus !== undefined) return providerStatus
  if (stage === 'complete') return 'succeeded'
  if (stage === 'submitted') return 'submitted'
  return known ?? (stage === 'downloading' || stage === 'storing' ? 'submitted' : undefined)
}

function readOutcome(run: MediaRun, event: GenerationProgressEvent, task: Patch): Patch {
  const { stage, imageBlobHash, errorMessage, errorCode } = event
  if (stage === 'failed') {
    if (run.kind === 'video' && run.state.superResolution?.phase === 'enhancing')
      return failedEnhancementPatch({ ...run.state, ...task }, errorMessage, errorCode)
    return {
      status: 'failed',
      generationStage: stage,
      failedAt: event.updatedAt,
      generationError: errorMessage ?? errorCode,
      generationErrorCode: errorCode,
      generationErrorDiagnostics: event.errorDiagnostics && { ...event.errorDiagnostics },
      generationRetryable: event.retryable,
    }
  }
  if (stage !== 'complete' || !imageBlobHash) return { status: 'generating', generationStage: stage === 'complete' ? 'storing' : stage }
  return {
    ...NO_FAILURE,
    status: 'generating',
    generationStage: stage,
    imageBlobHash,
    imageUrl: event.imageUrl,
    imageMimeType: event.imageMimeType ?? undefined,
    imageSizeBytes: event.imageSizeBytes,
    imageAssetFilePath: event.imageAssetFilePath,
    imageWidth: undefined,
    imageHeight: undefined,
  }
}
