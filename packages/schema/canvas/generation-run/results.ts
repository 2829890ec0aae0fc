import { createTovanAssetUrl } from '../../blob-hash'
import { readImageEdit, readOrderedImageEdit } from '../../generation/image-edits'
import { getDefaultAspectRatioId, getMediaAspectRatioOption } from '../../generation/media-aspect-ratios'
import type { GenerationProgressEvent } from '../../generation/progress'
import type { GeneratedImageAsset, GeneratedVideoAsset } from '../../generation/results'
import { setFields } from '../../production/set-fields'
import { type JsonRecord, toRecord, toText } from '../../record-reading'
import type { CanvasMediaVersionInput, LocalCanvasMediaVersion } from '../../records/canvas-media-version'
import type { CanvasWindow } from '../canvas-document'
import { isEditInPlace, modeBeforeUpscale, NO_FAILURE, takeBackEditOrder, withImageGenerationTaskData } from '../generation-state/index'
import { captureMediaGenerationSettings } from '../media-generation-settings'
import type { ImageGenerationData, VideoGenerationData } from '../node-data'
import { updateMediaWindow } from '../normalize-canvas-window'
import { followShotLength } from '../shot-length'
import { createPendingVideoProductionReview } from '../video-production-review'
import { createSuperResolutionRetryPatch } from '../video-upscale'
import { type ImageRun, isUpscaleRun, type MediaRun, type VideoRun } from './media-run'

export type VideoResult = Pick<GeneratedVideoAsset, 'blobHash' | 'videoUrl' | 'generationSource'> &
  Partial<Pick<GeneratedVideoAsset, 'mimeType' | 'sizeBytes' | 'width' | 'height' | 'filePath' | 'durationSeconds'>>

/** The run's state with its image. Only an edit knows its size beforehand; the card measures any other. */
export function withImageResult(run: ImageRun, image: GeneratedImageAsset): ImageGenerationData {
  const edit = readOrderedImageEdit(run.state)
  const settings = { ...run.state, ...takeBackEditOrder(run.state) }
  const done = completion(run)
  return {
    ...settings,
    ...done,
    aspectRatioId: settings.aspectRatioId ?? done.renderedAspectRatioId,
    canvasRole: edit ? settings.canvasRole : undefined,
    imageUrl: image.imageUrl,
    imageBlobHash: image.blobHash,
    imageMimeType: image.mimeType ?? undefined,
    imageSizeBytes: image.sizeBytes,
    imageAssetFilePath: image.filePath,
    imageWidth: edit ? image.width : undefined,
    imageHeight: edit ? image.height : undefined,
    assetStoreError: undefined,
    beforeEdit: undefined,
    generationTaskId: undefined,
    generationPollAttempt: undefined,
    generationProviderStatus: undefined,
    generationSource: {
      ...image.generationSource,
      ...edit,
      // The order's instruction is no prompt of the node's.
      ...(isEditInPlace(run.state) && { nodeGenerationSettings: captureMediaGenerationSettings(settings) }),
    },
  }
}

export function withVideoResult(run: VideoRun, video: VideoResult): VideoGenerationData {
  const { state } = run
  const done = completion(run)
  const { superResolution: plan, promptContext, generationGenerateAudio = true } = state
  const enhancementTaskId = toText(video.generationSource.taskId) || plan?.enhancementTaskId
  const enhanced = plan?.phase === 'enhancing' && {
    superResolution: setFields({ ...plan, phase: 'complete', enhancementTaskId, error: undefined, errorCode: undefined }),
  }
  const generated = {
    canvasRole: undefined,
    ...(state.videoDurationSource === 'script' && followShotLength(video, state.videoDurationSeconds)),
    ...{ generatedOrder: state.generationOrder, generationOrder: undefined },
    ...{ inputSignature: undefined, generatedInputSignature: undefined },
    productionReview: state.sourceScriptWindowId
      ? { ...createPendingVideoProductionReview(promptContext, generationGenerateAudio, done.completedAt) }
      : undefined,
  }
  const askedSeconds = isUpscaleRun(run) ? Number(state.generationSource?.sourceDuration) || undefined : state.generationDurationSeconds
  return {
    ...state,
    ...done,
    ...(isUpscaleRun(run) ? { ...modeBeforeUpscale(state), ...enhanced } : generated),
    resultUrl: video.videoUrl,
    videoBlobHash: video.blobHash,
    videoMimeType: video.mimeType ?? undefined,
    videoSizeBytes: video.sizeBytes,
    videoWidth: video.width,
    videoHeight: video.height,
    videoAssetFilePath: video.filePath,
    videoResultDurationSeconds: video.durationSeconds ?? askedSeconds ?? state.videoDurationSeconds,
    generationSource: video.generationSource,
    generationProviderStatus: 'succeeded',
    generationCanCancelBeforeSubmission: false,
  }
}

/** A finished base video is queued again at once, to be enhanced. Any other state stays as it is. */
export function queueSuperResolutionEnhancement(id: string, done: VideoGenerationData): VideoGenerationData {
  const { superResolution: plan, generationRunId, completedAt, startedAt } = done
  if (plan?.phase !== 'generating_base' || plan.baseRunId !== generationRunId) return done
  const runId = `${generationRunId}:super:${toText(plan.targetResolution)}`
  const waiting = { ...plan, phase: 'failed', baseTaskId: done.generationTaskId ?? plan.baseTaskId }
  // It is priced by the length that was ordered, not by the one that was measured.
  const base = { ...done, superResolution: waiting, videoResultDurationSeconds: done.generationDurationSeconds }
  const queued = createSuperResolutionRetryPatch({ id, data: base }, completedAt)
  return {
    ...done,
    ...queued,
    ...{ startedAt, completedAt, generationRunId: runId, generationCanCancelBeforeSubmission: undefined },
    generationSource: { ...queued.generationSource, upscaleRunId: runId },
    superResolution: { ...queued.superResolution, enhancementRunId: runId },
  }
}

/** Whoever has stopped waiting for a video doesn't pay for its enhancement. */
export function withoutEnhancement(done: VideoGenerationData): VideoGenerationData {
  return done.superResolution ? { ...done, superResolution: { ...done.superResolution, phase: 'stopped' } } : done
}

/** The node in the size of its result. A world asset keeps its own. */
export function showResult(node: CanvasWindow, done: JsonRecord): CanvasWindow {
  if (node.type !== 'world-asset') return updateMediaWindow(node, setFields(done))
  return { ...withImageGenerationTaskData(node, setFields(done)), updatedAt: new Date().toISOString() }
}

/** For a run whose state holds its result. */
export function toMediaVersion(projectId: string, run: MediaRun): CanvasMediaVersionInput {
  const { state } = run
  const source = toRecord(state.generationSource)
  const edit = readImageEdit(source)
  const isEnhanced = edit?.operation === 'upscale' || source.source === 'canvas_media_upscale'
  const { assetFilePath, generatedOrder, ...media } = readMedia(run)
  return {
    ...media,
    projectId,
    windowId: run.node.id,
    mediaKind: run.kind,
    source: isEnhanced ? 'enhanced' : edit ? 'edited' : 'generated',
    generationRunId: run.runId,
    generationTaskId: state.generationTaskId ?? null,
    generationSnapshot: setFields({
      ...{ assetFilePath, generatedOrder },
      canvasRole: isEnhanced || edit ? state.canvasRole : undefined,
      renderedAspectRatioId: state.renderedAspectRatioId,
      completedAt: state.completedAt,
      // The prompt may have been edited while the run went on; what was sent is what made this result.
      generationSource: { nodeGenerationSettings: captureMediaGenerationSettings(state), ...source },
      editOperation: edit?.operation,
      sourceBlobHash: edit?.sourceBlobHash,
      upscaleResolution: edit?.operation === 'upscale' ? edit.upscaleResolution : undefined,
    }),
    createdAt: state.completedAt ?? new Date().toISOString(),
  }
}

/** A result as it was recorded while nobody could put it on its node. */
export function readVersionResult(version: LocalCanvasMediaVersion) {
  const { blobHash, mimeType, generationSnapshot: snapshot } = version
  return {
    blobHash,
    mimeType,
    url: createTovanAssetUrl(blobHash),
    sizeBytes: version.sizeBytes ?? 0,
    width: version.width ?? undefined,
    height: version.height ?? undefined,
    durationSeconds: version.durationSeconds ?? undefined,
    filePath: toText(snapshot.assetFilePath),
    generationSource: toRecord(snapshot.generationSource),
  }
}

/** The video that a last event tells of, for a run whose answer goes to a page that is gone. */
export function readReportedVideo(run: VideoRun, event: GenerationProgressEvent): VideoResult | undefined {
  const { stage, videoBlobHash: blobHash } = event
  if (stage !== 'complete' || !blobHash) return undefined
  return {
    blobHash,
    videoUrl: event.videoUrl ?? createTovanAssetUrl(blobHash),
    mimeType: event.videoMimeType,
    sizeBytes: event.videoSizeBytes,
    width: event.videoWidth,
    height: event.videoHeight,
    filePath: event.videoAssetFilePath,
    generationSource: describeRun(run),
  }
}

/** The generation source as far as the node tells it. The one that it holds belongs to its earlier result, unless it is an order. */
export function describeRun(run: MediaRun): JsonRecord {
  const { kind, node, state, runId } = run
  if (isUpscaleRun(run) || readOrderedImageEdit(state)) return toRecord(state.generationSource)
  return setFields({
    source: `canvas_${kind}_generation`,
    nodeGenerationSettings: captureMediaGenerationSettings(state),
    windowId: node.id,
    generationRunId: runId,
    prompt: state.prompt,
    generationMode: state.generationMode,
    aspectRatioId: state.generationAspectRatioId,
    provider: state.generationProvider,
    taskId: state.generationTaskId,
  })
}

export function getRunAspectRatioId({ node, state }: MediaRun) {
  return getMediaAspectRatioOption(state.generationAspectRatioId ?? state.aspectRatioId)?.id ?? getDefaultAspectRatioId(node.type)
}

function completion(run: MediaRun) {
  const renderedAspectRatioId = getRunAspectRatioId(run)
  return {
    ...NO_FAILURE,
    status: 'complete',
    generationStage: 'complete',
    generationRunId: run.runId,
    completedAt: new Date().toISOString(),
    aspectRatioId: run.state.aspectRatioId ?? renderedAspectRatioId,
    renderedAspectRatioId,
  } as const
}

function readMedia({ kind, state }: MediaRun) {
  const video = kind === 'video' ? state : {}
  const image = kind === 'image' ? state : {}
  return {
    blobHash: video.videoBlobHash ?? image.imageBlobHash ?? '',
    mimeType: video.videoMimeType ?? image.imageMimeType ?? null,
    sizeBytes: video.videoSizeBytes ?? image.imageSizeBytes ?? null,
    width: video.videoWidth ?? image.imageWidth ?? null,
    height: video.videoHeight ?? image.imageHeight ?? null,
    durationSeconds: video.videoResultDurationSeconds ?? null,
    assetFilePath: video.videoAssetFilePath ?? image.imageAssetFilePath,
    generatedOrder: video.generatedOrder,
  }
}
