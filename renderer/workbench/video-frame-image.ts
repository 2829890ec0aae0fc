/*
 * Turns a captured video frame into the request for an image node that is already complete, so
 * nothing has to be generated. The stored blob's fields become the image's fields, and
 * generationSource records the node, the video blob and the frame that it came from. The function
 * only builds an object and stores nothing itself.
 */
import type { CapturedVideoFrame } from '#bridge/local-store/media'
import { getClosestImportedMediaAspectRatioId } from '#schema/generation/media-aspect-ratios'
import type { JsonRecord } from '#schema/record-reading'

/** A node to be made beside the one that it comes from. */
export interface DerivedNodeRequest {
  type: string
  title: string
  data: JsonRecord
}

/** An image node that holds a frame of a video node. */
export function createVideoFrameImageRequest({
  capture,
  sourceVideoBlobHash,
  sourceWindowId,
  title,
}: {
  capture: CapturedVideoFrame
  sourceVideoBlobHash: string
  sourceWindowId: string
  title: string
}): DerivedNodeRequest {
  const { width, height, frameRate, frameRateSource } = capture.metadata
  const { frameIndex, captureTimeSeconds } = capture
  // Spreading false adds no key, so a null width leaves imageWidth out, while a width of 0 would
  // stay. The aspect ratio is looked up even then, with the null passed on.
  return {
    type: 'image-generation',
    title,
    data: {
      prompt: '',
      status: 'complete',
      completedAt: capture.createdAt,
      imageBlobHash: capture.blobHash,
      imageMimeType: capture.mimeType,
      imageSizeBytes: capture.sizeBytes,
      ...(width !== null && { imageWidth: width }),
      ...(height !== null && { imageHeight: height }),
      imageAssetFilePath: capture.filePath,
      renderedAspectRatioId: getClosestImportedMediaAspectRatioId(width, height, 'image'),
      targetAsset: { kind: 'shot_concept', name: title, attachToWorld: false },
      generationSource: {
        source: 'canvas_video_frame',
        sourceWindowId,
        sourceVideoBlobHash,
        ...{ frameIndex, captureTimeSeconds, frameRate, frameRateSource },
      },
    },
  }
}
