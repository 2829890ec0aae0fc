import type { VideoGenerationRequest } from '#schema/generation/media-requests'
import {
  distinctVideoReferences,
  isWanVideoModel,
  normalizeVideoOperationDuration,
  parseVideoOperation,
  supportsVideoOperationModel,
  videoOperationQuoteSeconds,
  videoOperationSourceLimits,
} from '#schema/generation/video-operation'
import type { RouteServices } from './route-services'

type Videos = Pick<RouteServices, 'store' | 'readDuration'>

/** Refuses, before anything is charged, an edit or extension that the model would refuse or that costs more than was quoted. */
export async function validateVideoOperation(request: VideoGenerationRequest, videos: Videos): Promise<void> {
  const operation = parseVideoOperation(request.videoOperation)
  if (!operation) return
  const { frameGenerationMode = 'multi_reference', durationSeconds = 0 } = request
  const model = (request.generationMode === 'cloud' ? request.cloudModelId : request.model) ?? ''
  if (!supportsVideoOperationModel(model)) throw refusal('UNSUPPORTED', 'This model does not support video operations.')
  if (frameGenerationMode !== 'multi_reference') throw refusal('FRAME_CONFLICT', 'Video operations cannot use first/last-frame mode.')

  const references = distinctVideoReferences(request.referenceMedia)
  const others = references.filter(({ blobHash }) => blobHash !== operation.sourceBlobHash)
  if (others.length === references.length) {
    throw refusal('SOURCE_REQUIRED', 'The selected original video is no longer in the submitted references. Select it again.')
  }
  const sourceSeconds = await readStoredDuration(videos, operation.sourceBlobHash)
  if (sourceSeconds === undefined) throw refusal('SOURCE_REQUIRED', 'The selected original video is unavailable.')
  const { min, max } = videoOperationSourceLimits(model, operation.mode)
  if (!(sourceSeconds >= min && sourceSeconds <= max))
    throw refusal('DURATION_INVALID', `The original video must be ${min}–${max} seconds.`)
  if (operation.mode !== 'extend' && durationSeconds !== videoOperationQuoteSeconds(sourceSeconds)) {
    throw refusal('QUOTE_CHANGED', 'Editing duration must match the original video. Select the original video again to refresh the quote.')
  }

  let totalSeconds = sourceSeconds
  for (const { blobHash } of others) {
    const seconds = await readStoredDuration(videos, blobHash)
    if (seconds === undefined || !Number.isFinite(seconds)) throw refusal('SOURCE_UNREADABLE', 'Cannot read reference video duration.')
    totalSeconds = normalizeVideoOperationDuration(totalSeconds + seconds)
  }
  if (isWanVideoModel(model) && (totalSeconds > 15 || totalSeconds + durationSeconds > 30)) {
    throw refusal(
      'REFERENCE_BUDGET_EXCEEDED',
      'Wan reference videos must total at most 15 seconds; input plus output must not exceed 30 seconds.',
    )
  }
  if (totalSeconds > max) throw refusal('REFERENCE_BUDGET_EXCEEDED', `Reference videos must total at most ${max} seconds.`)
}

async function readStoredDuration(videos: Videos, blobHash: string | undefined): Promise<number | undefined> {
  const file = blobHash ? videos.store.blobs.getAssetFile(blobHash) : null
  return file ? videos.readDuration(file.filePath) : undefined
}

const refusal = (reason: string, message: string) => new Error(`[VIDEO_OPERATION_${reason}] ${message}`)
