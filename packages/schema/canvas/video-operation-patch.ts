import { VIDEO_OPERATION_MODES, type VideoOperation } from '../generation/video-operation'
import { isOneOf, toRecord, toText } from '../record-reading'
import type { VideoGenerationData } from './node-data'

export interface VideoOperationSource {
  connectionId: string
  /** In whole seconds, as it is priced. */
  duration: number
}

/** The operation as a node stores it, which may still lack its source. */
export function readVideoOperation(value: unknown): VideoOperation | undefined {
  const { mode, sourceBlobHash, preserveOtherContent, direction } = toRecord(value)
  if (!isOneOf(VIDEO_OPERATION_MODES, mode)) return undefined
  const operation = { mode, sourceBlobHash: toText(sourceBlobHash), preserveOtherContent: preserveOtherContent === true }
  return mode === 'extend' ? { ...operation, direction: direction === 'forward' ? direction : 'backward' } : operation
}

/** An edit lasts as long as its source. The node's own durations are put aside meanwhile, and come back when it ends. */
export function videoOperationPatch(
  data: VideoGenerationData,
  operation: VideoOperation | undefined,
  source?: Pick<VideoOperationSource, 'duration'>,
): VideoGenerationData {
  const {
    durationBeforeVideoEdit: saved,
    videoDurationSeconds,
    cloudDurationSeconds,
    generationDurationSeconds,
    videoDurationSource,
  } = data
  const videoOperation = operation && { ...operation }
  if (operation && operation.mode !== 'extend') {
    return {
      videoOperation,
      durationBeforeVideoEdit: saved ?? { videoDurationSeconds, cloudDurationSeconds, generationDurationSeconds, videoDurationSource },
      ...(source && {
        videoDurationSeconds: source.duration,
        cloudDurationSeconds: source.duration,
        generationDurationSeconds: source.duration,
        videoDurationSource: 'manual',
      }),
    }
  }
  return {
    videoOperation,
    durationBeforeVideoEdit: undefined,
    ...(saved && {
      videoDurationSeconds: saved.videoDurationSeconds,
      cloudDurationSeconds: saved.cloudDurationSeconds,
      generationDurationSeconds: saved.generationDurationSeconds ?? saved.cloudDurationSeconds ?? saved.videoDurationSeconds,
      videoDurationSource: saved.videoDurationSource,
    }),
  }
}

/** Whether the result takes the shape of the source video, whatever ratio was chosen. */
export function videoOperationUsesSourceRatio(modelId: string, operation: unknown): boolean {
  return Boolean(operation) && modelId.includes('2-5')
}
