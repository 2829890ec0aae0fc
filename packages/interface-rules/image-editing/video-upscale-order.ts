import type { CanvasNode, VideoGenerationData } from '#schema/canvas/node-data'
import { queueEnhancement, VIDEO_UPSCALE } from '#schema/canvas/video-upscale'
import { getClosestImportedMediaAspectRatioId } from '#schema/generation/media-aspect-ratios'
import { MAX_ENHANCED_FPS, MAX_ENHANCED_SECONDS } from '#schema/generation/super-resolution'
import { RUVUVEDU_VIDEO_MODEL_ID } from '#schema/generation/upscale-models'
import { setFields } from '#schema/production/set-fields'

export interface MeasuredVideo {
  width: number | null
  height: number | null
  durationSeconds: number | null
  frameRate: number
  frameRateSource: 'stream' | 'fallback'
}

export interface VideoUpscaleOrder {
  video: MeasuredVideo
  /** The price that the user has seen. */
  credits: number
  runId: string
  queuedAt: string
}

const RESOLUTION = '1080p'

/** The first of the service's limits that a video is outside of. */
export function findVideoUpscaleIssue({ width, height, durationSeconds, frameRate, frameRateSource }: MeasuredVideo) {
  if (!(durationSeconds && durationSeconds >= 1 && durationSeconds <= MAX_ENHANCED_SECONDS)) return 'videoDurationInvalid'
  if (!(frameRate > 0 && frameRate <= MAX_ENHANCED_FPS) || frameRateSource !== 'stream') return 'videoFrameRateInvalid'
  const [short, long] = [Math.min(width ?? 0, height ?? 0), Math.max(width ?? 0, height ?? 0)]
  return short < 360 || short > 1080 || long > 1920 ? 'videoDimensionsInvalid' : undefined
}

export function createVideoUpscalePatch(node: CanvasNode<'video-generation'>, order: VideoUpscaleOrder): VideoGenerationData {
  const { video, credits, runId, queuedAt } = order
  const modelId = RUVUVEDU_VIDEO_MODEL_ID
  const { generationMode, generationModeSelectionSource } = node.data
  return {
    ...queueEnhancement(runId, queuedAt, { modelId, resolution: RESOLUTION, seconds: video.durationSeconds ?? undefined, credits }),
    generationStage: undefined,
    generationModeSelectionSource: 'manual',
    generationAspectRatioId: getClosestImportedMediaAspectRatioId(video.width, video.height, 'video'),
    generationSource: {
      ...VIDEO_UPSCALE,
      upscaleRunId: runId,
      sourceBlobHash: node.data.videoBlobHash,
      modeBefore: { generationMode, generationModeSelectionSource },
      sourceWidth: video.width,
      sourceHeight: video.height,
      sourceDuration: video.durationSeconds,
      sourceFps: video.frameRate,
      maxCredits: credits,
      upscaleModelId: modelId,
      upscaleFactor: 1,
      sourceWindowId: node.id,
      sourceWindowTitle: node.title,
      resolution: RESOLUTION,
    },
  }
}

export function createVideoUpscaleCopyData(node: CanvasNode<'video-generation'>, order: VideoUpscaleOrder): VideoGenerationData {
  const run = createVideoUpscalePatch(node, order)
  return setFields<VideoGenerationData>({
    prompt: '',
    aspectRatioId: run.generationAspectRatioId,
    videoResolution: RESOLUTION,
    videoEditDerivation: { sourceWindowId: node.id, operation: 'upscale' },
    ...run,
  })
}
