import { readOrderedImageEdit } from '../../generation/image-edits'
import type { GenerationMode } from '../../generation/media-requests'
import type { JsonRecord } from '../../record-reading'
import {
  createGenerationRunId,
  createNewRunPatch,
  createNewVideoRunPatch,
  createStoppedGenerationOrderPatch,
  modeBeforeUpscale,
  NO_FAILURE,
} from '../generation-state/index'
import { hasGeneratedMediaResult } from '../media-node'
import type { ImageGenerationData, ScriptData, VideoGenerationData } from '../node-data'
import { isUpscaleRun, type MediaRun, type VideoRun } from './media-run'

/**
 * Orders again what the run was: an edit stays an edit and an upscale an upscale, each under the new run id. `mode` is the one that the
 * node shows by now.
 */
export function createRetryPatch(
  run: MediaRun,
  mode: GenerationMode,
  queuedAt = new Date().toISOString(),
): ImageGenerationData & VideoGenerationData {
  const { state } = run
  const runId = createGenerationRunId(run.node.id, queuedAt)
  if (run.kind === 'video') return retryVideo(run, mode, runId, queuedAt)
  const order = { ...createNewRunPatch(runId, queuedAt), generationMode: mode, assetStoreError: undefined }
  // The shape that is asked for is the edited picture's, whatever the node's next one is to have.
  if (readOrderedImageEdit(state)) return { ...order, generationSource: { ...state.generationSource, generationRunId: runId } }
  return { ...order, generationAspectRatioId: state.aspectRatioId ?? state.generationAspectRatioId }
}

/** For a video that its provider goes on making. */
export function stoppedVideoGenerationPatch(data: VideoGenerationData): VideoGenerationData {
  const status = hasGeneratedMediaResult({ type: 'video-generation' }, data) ? 'complete' : 'idle'
  return {
    ...NO_FAILURE,
    ...createStoppedGenerationOrderPatch(status),
    ...modeBeforeUpscale(data),
    status,
    generationStage: undefined,
    generationTaskId: undefined,
    generationProviderStatus: undefined,
    generationPollAttempt: undefined,
    ...(data.superResolution?.phase === 'enhancing' && { superResolution: { ...data.superResolution, phase: 'stopped' } }),
  }
}

export function stoppedScriptGenerationPatch({ script }: ScriptData): JsonRecord {
  return {
    status: script ? 'succeeded' : 'idle',
    generationRunId: `stopped-${Date.now().toString(36)}`,
    generationStartedAt: undefined,
    taskId: undefined,
    generationCancellationMode: undefined,
    generationRefundableCredits: undefined,
    generationProviderStatus: undefined,
    generationPollAttempt: undefined,
    writtenShotCount: undefined,
    generationErrorCode: undefined,
    generationRetryable: undefined,
    error: undefined,
  }
}

function retryVideo(run: VideoRun, mode: GenerationMode, runId: string, queuedAt: string): VideoGenerationData {
  const { state } = run
  if (isUpscaleRun(run)) {
    const generationSource = { ...state.generationSource, upscaleRunId: runId }
    return { ...createNewRunPatch(runId, queuedAt), generationMode: 'cloud', generationStage: 'enhancing', generationSource }
  }
  const inCloud = mode === 'cloud'
  // The last price holds only for the same order.
  const isSameOrder =
    inCloud &&
    state.generationCloudModelId === state.cloudModelId &&
    state.generationCloudResolution === state.cloudResolution &&
    state.generationDurationSeconds === state.cloudDurationSeconds
  return createNewVideoRunPatch(runId, queuedAt, {
    generationMode: mode,
    generationAspectRatioId: state.aspectRatioId,
    // The model that the node shows may have been picked automatically; a run of its own accord would take the default one.
    ...(inCloud && { generationCloudModelId: state.cloudModelId }),
    ...(isSameOrder && { generationExpectedCredits: state.generationExpectedCredits }),
  })
}
