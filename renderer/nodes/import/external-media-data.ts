/*
 * Builds the data of nodes that show an imported file, either from nothing or on top of what a
 * node already holds. Both ways share the mapping from the stored media to the field names of each
 * kind. Replacement lays the new fields over the old ones and sets outdated ones to undefined,
 * which `setFields` then removes, so that step has to come last.
 */
import type { ImportedCanvasMedia } from '#bridge/local-store/files'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { getClosestImportedMediaAspectRatioId } from '#schema/generation/media-aspect-ratios'
import { createPendingVideoProductionReview } from '#schema/canvas/video-production-review'
import { setFields } from '#schema/production/set-fields'
import { type JsonRecord, toRecord, toText } from '#schema/record-reading'
import type { CanvasMediaKind } from '../../workbench/node-types/module-definition'

/**
 * Also used to find the module definition for a kind, so each value must match a registered type
 * if its files are to become nodes.
 */
export const MEDIA_NODE_TYPES = { image: 'image-generation', video: 'video-generation', audio: 'audio' } as const

/** What a new node holds that shows a file from outside. */
export function createExternalMediaData(
  kind: CanvasMediaKind,
  media: ImportedCanvasMedia,
  { fileName, title }: { fileName: string; title: string },
): JsonRecord {
  const generationSource = setFields({
    source: 'canvas_external_drop',
    sourceKind: 'canvas-external-reference',
    originalFileName: fileName,
    originalBlobHash: media.originalImage?.blobHash,
    importedAt: media.createdAt,
  })
  // The sound is finished at this point. Pictures and videos go on to get an empty prompt and a
  // status.
  const data = { canvasRole: 'external_reference', ...readMediaFields(kind, media), generationSource }
  if (kind === 'audio') return data
  const complete = { ...data, prompt: '', status: 'complete' }
  if (kind === 'video') return { ...complete, completedAt: media.createdAt }
  return { ...complete, targetAsset: { kind: 'shot_concept', name: title, attachToWorld: false } }
}

/** The data of a node that shows the file from now on. Nothing stays of how its earlier media came about. */
export function replaceMediaData({ data }: CanvasWindow, kind: CanvasMediaKind, media: ImportedCanvasMedia, fileName: string): JsonRecord {
  // Details of the earlier source that aren't named below are kept.
  const generationSource = {
    ...toRecord(data.generationSource),
    source: 'canvas_upload_replace',
    sourceKind: 'canvas-upload',
    originalFileName: fileName,
    originalBlobHash: media.originalImage?.blobHash ?? '',
    importedAt: media.createdAt,
  }
  // The order matters: the new media fields must come after the old data to win over it.
  const next = { ...data, ...readMediaFields(kind, media), canvasRole: 'external_reference', generationSource }
  // If the new sound has no known length, the undefined value has already covered the old one, and
  // dropping it here keeps a wrong length from staying behind.
  if (kind === 'audio') return setFields(next)
  const complete = { ...next, ...NO_FAILURE, status: 'complete', completedAt: media.createdAt }
  // These point to the former picture and would contradict the new hash.
  if (kind === 'image') return setFields({ ...complete, imageUrl: undefined, imageAssetFilePath: undefined })
  // The default applies only if the field is undefined. A stored false or null counts as no audio.
  const { generateAudio = true, promptContext, sourceScriptWindowId } = data
  // A video that came from a script starts over with a pending review. For any other video, a
  // former review is removed.
  return setFields({
    ...complete,
    resultUrl: undefined,
    superResolution: undefined,
    ...NO_ORDER,
    productionReview: toText(sourceScriptWindowId)
      ? createPendingVideoProductionReview(promptContext, Boolean(generateAudio), media.createdAt)
      : undefined,
  })
}

/** It was never ordered, so nothing puts it out of date. */
const NO_ORDER = { generatedOrder: undefined, inputSignature: undefined, generatedInputSignature: undefined }

/**
 * The keys are listed with undefined on purpose: spread over a node's data, they cover the old
 * values so that `setFields` drops them.
 */
const NO_FAILURE = {
  generationError: undefined,
  generationErrorCode: undefined,
  generationErrorDiagnostics: undefined,
  generationRetryable: undefined,
  assetStoreError: undefined,
  failedAt: undefined,
}

function readMediaFields(kind: CanvasMediaKind, media: ImportedCanvasMedia): JsonRecord {
  const { blobHash, mimeType, sizeBytes, filePath } = media
  // The store reports unknown values as null. They become undefined so that `setFields` can remove
  // them.
  const [width, height, durationSeconds] = [media.width ?? undefined, media.height ?? undefined, media.durationSeconds ?? undefined]
  if (kind === 'audio') {
    const sound = { audioBlobHash: blobHash, audioMimeType: mimeType, audioSizeBytes: sizeBytes, audioAssetFilePath: filePath }
    return { ...sound, durationSeconds }
  }
  // Sounds have returned by now, so a ratio is worked out only for media with a picture.
  const renderedAspectRatioId = getClosestImportedMediaAspectRatioId(width, height, kind)
  if (kind === 'image') {
    const image = { imageBlobHash: blobHash, imageMimeType: mimeType, imageSizeBytes: sizeBytes }
    return { ...image, imageWidth: width, imageHeight: height, renderedAspectRatioId }
  }
  const video = { videoBlobHash: blobHash, videoMimeType: mimeType, videoSizeBytes: sizeBytes, videoAssetFilePath: filePath }
  return { ...video, videoWidth: width, videoHeight: height, videoResultDurationSeconds: durationSeconds, renderedAspectRatioId }
}
