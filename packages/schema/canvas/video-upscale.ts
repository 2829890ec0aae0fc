import { videoUpscaleCredits } from '../generation/super-resolution'
import { isVideoUpscaleSource, RUVUVEDU_VIDEO_MODEL_ID, TOPAZ_VIDEO_MODEL_ID } from '../generation/upscale-models'
import { setFields } from '../production/set-fields'
import { finiteOrNothing, type JsonRecord, readString, toRecord, toText } from '../record-reading'
import { canFetchPaidResult } from './generation-state/paid-result'
import { createGenerationRunId, createNewVideoRunPatch, createResumeRunPatch } from './generation-state/run-patches'
import type { VideoGenerationData } from './node-data'

/** The video that a node is an enhanced copy of. */
export interface VideoUpscaleSource {
  sourceBlobHash: string
  sourceWindowId: string
  sourceWindowTitle?: string
  sourceWidth?: number
  sourceHeight?: number
  sourceDuration?: number
  sourceFps?: number
  upscaleModelId?: string
  upscaleFactor?: number
  resolution?: string
  /** The price that was quoted when it was ordered. */
  maxCredits?: number
}

export const VIDEO_UPSCALE = { source: 'canvas_media_upscale', operation: 'upscale' }
const UNKNOWN_DURATION_SECONDS = 5

/** Null also for a video that was enhanced in its own node. */
export function readCanvasVideoUpscaleDerivedSource(data: JsonRecord, windowId?: string): VideoUpscaleSource | null {
  const record = toRecord(data.generationSource)
  const sourceBlobHash = toText(record.sourceBlobHash)
  if (record.source !== VIDEO_UPSCALE.source || record.operation !== VIDEO_UPSCALE.operation || !sourceBlobHash) return null
  const derivation = toRecord(data.videoEditDerivation)
  const explicitId = derivation.operation === 'upscale' ? toText(derivation.sourceWindowId) : ''
  const sourceWindowId = explicitId || toText(record.sourceWindowId)
  if (!sourceWindowId || record.superResolution === true || (!explicitId && sourceWindowId === windowId)) return null
  return setFields<VideoUpscaleSource>({
    sourceBlobHash,
    sourceWindowId,
    sourceWindowTitle: readString(record, 'sourceWindowTitle'),
    sourceWidth: finiteOrNothing(record.sourceWidth),
    sourceHeight: finiteOrNothing(record.sourceHeight),
    sourceDuration: finiteOrNothing(record.sourceDuration),
    sourceFps: finiteOrNothing(record.sourceFps),
    upscaleModelId: readString(record, 'upscaleModelId'),
    upscaleFactor: finiteOrNothing(record.upscaleFactor),
    resolution: readString(record, 'resolution'),
    maxCredits: finiteOrNothing(record.maxCredits),
  })
}

/** Where there is no rule for the price, it is the one that was quoted. */
export function getVideoUpscaleEstimatedCredits(source: VideoUpscaleSource): number | undefined {
  const { upscaleModelId, sourceDuration, sourceFps, maxCredits } = source
  if (upscaleModelId === TOPAZ_VIDEO_MODEL_ID || !sourceDuration || !sourceFps) return maxCredits
  try {
    return videoUpscaleCredits(sourceDuration, sourceFps)
  } catch {
    return maxCredits
  }
}

/** Enhances the source of a copy once more. */
export function createUpscaleRerunPatch(
  { id, data }: { id: string; data: VideoGenerationData },
  source: VideoUpscaleSource,
  credits: number,
  queuedAt = new Date().toISOString(),
): VideoGenerationData {
  const runId = `${createGenerationRunId(id, queuedAt)}:upscale`
  const { upscaleModelId: modelId = RUVUVEDU_VIDEO_MODEL_ID, resolution = '1080p', sourceDuration, sourceWindowId } = source
  return {
    ...queueEnhancement(runId, queuedAt, { modelId, resolution, seconds: sourceDuration, credits }),
    completedAt: data.completedAt,
    generationModeSelectionSource: 'manual',
    cloudModelId: modelId,
    cloudModelSelectionSource: 'manual',
    cloudResolution: resolution,
    generationSource: { ...data.generationSource, ...VIDEO_UPSCALE, upscaleRunId: runId, upscaleModelId: modelId, maxCredits: credits },
    videoEditDerivation: { sourceWindowId, operation: 'upscale' },
  }
}

/** The plan of a video that was made, and whose enhancement then failed. */
export function readFailedSuperResolution({ superResolution, videoBlobHash, generationSource }: JsonRecord) {
  const plan = toRecord(superResolution)
  if (plan.phase !== 'failed' || !toText(videoBlobHash)) return undefined
  const { enhancementRunId, enhancementTaskId, enhancementProviderStatus, errorCode } = plan
  const task = {
    status: 'failed',
    generationMode: 'cloud',
    generationTaskId: enhancementTaskId,
    generationProviderStatus: enhancementProviderStatus,
    generationErrorCode: errorCode,
  }
  return {
    targetResolution: toText(plan.targetResolution),
    credits: finiteOrNothing(plan.enhancementCredits),
    /** The enhancement has been paid for, and can still be fetched. */
    isFetchable: isVideoUpscaleSource(generationSource, toText(enhancementRunId)) && canFetchPaidResult(task),
  }
}

/** Fetches the enhancement, or pays for it alone: the small video is kept. */
export function createSuperResolutionRetryPatch(
  { id, data }: { id: string; data: VideoGenerationData },
  queuedAt = new Date().toISOString(),
): VideoGenerationData {
  const runId = `${createGenerationRunId(id, queuedAt)}:super`
  const { targetResolution, credits, isFetchable } = readFailedSuperResolution(data) ?? {}
  if (isFetchable) return fetchEnhancement(id, data, queuedAt)
  const seconds = data.videoResultDurationSeconds ?? data.generationDurationSeconds ?? data.cloudDurationSeconds ?? UNKNOWN_DURATION_SECONDS
  const forgotten = { enhancementTaskId: undefined, enhancementProviderStatus: undefined, error: undefined, errorCode: undefined }
  return {
    ...queueEnhancement(runId, queuedAt, { modelId: RUVUVEDU_VIDEO_MODEL_ID, resolution: targetResolution, seconds, credits }),
    generationSource: setFields({
      ...VIDEO_UPSCALE,
      upscaleRunId: runId,
      upscaleModelId: RUVUVEDU_VIDEO_MODEL_ID,
      sourceBlobHash: data.videoBlobHash,
      sourceDuration: seconds,
      targetResolution,
      maxCredits: credits,
      superResolution: true,
      baseTaskId: data.superResolution?.baseTaskId,
      shotBeside: data.generationSource?.shotBeside,
    }),
    superResolution: setFields({ ...data.superResolution, ...forgotten, phase: 'enhancing', enhancementRunId: runId }),
  }
}

function fetchEnhancement(id: string, data: VideoGenerationData, queuedAt: string): VideoGenerationData {
  const { enhancementRunId, enhancementTaskId } = toRecord(data.superResolution)
  return {
    ...createResumeRunPatch(id, { generationRunId: enhancementRunId, queuedAt }),
    generationMode: 'cloud',
    generationTaskId: toText(enhancementTaskId),
    startedAt: undefined,
    superResolution: setFields({ ...data.superResolution, phase: 'enhancing', error: undefined, errorCode: undefined }),
  }
}

export function queueEnhancement(
  runId: string,
  queuedAt: string,
  order: { modelId: string; resolution: string | undefined; seconds: number | undefined; credits: number | undefined },
): VideoGenerationData {
  const run = createNewVideoRunPatch(runId, queuedAt, {
    generationMode: 'cloud',
    generationProvider: 'cloud',
    generationCloudModelId: order.modelId,
    generationCloudResolution: order.resolution,
    generationDurationSeconds: order.seconds,
    generationExpectedCredits: order.credits,
  })
  return { ...run, generationStage: 'enhancing' }
}
