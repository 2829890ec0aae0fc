import { randomUUID } from 'node:crypto'
import { toClosestVideoAspectRatioId } from '#schema/generation/media-aspect-ratios'
import type { VideoGenerationRequest } from '#schema/generation/media-requests'
import { isVideoUpscaleModel } from '#schema/generation/upscale-models'
import { DEFAULT_KIE_VIDEO_DURATION_SECONDS, MAX_REQUESTED_VIDEO_DURATION_SECONDS } from '#schema/generation/video-models'
import { SEEDANCE_25_CLOUD_MODEL_ID } from '#schema/generation/video-operation'
import { composeCloudVideoPromptSections } from '#schema/prompts/video/provider-video-prompt'
import { readString, toText } from '#schema/record-reading'
import { CloudGenerationError } from '../api/cloud-generation-error'
import { createMediaTask, lockVideoInputQuote, prepareTask, taskPlace, verifyVideoReference } from '../api/task-endpoints'
import { readNumber } from '../catalogue/read-pricing'
import { checkReferenceFileSizes, validateSeedance25ReferenceImages } from '../references/check-image-sizes'
import { buildCloudReferenceDescriptors, type CloudReference } from '../references/cloud-references'
import { prepareScreenedReferences } from '../references/upload-references'
import { type GenerationSubmissionControl, throwCloudReferencePreparationFailure, throwCloudSubmissionFailure } from '../tasks/submission'
import { type MediaRun, readAgreedTerms } from './cloud-run'
import { computeMaxCredits, type PricedVideo, prepareCloudVideoQuote } from './video-price'

/** Prepares a task, unless the request names one that is pending, fills it and submits it. Only the last step costs anything. */
export async function submitVideo(
  run: MediaRun,
  request: VideoGenerationRequest,
  references: CloudReference[],
  control: GenerationSubmissionControl,
): Promise<string> {
  const { client, services, modelId, emit } = run
  const video = describeVideo(run, request, references)
  const options = videoOptions(video)
  const referenceMediaCount = references.length
  let taskId = toText(request.cloudTaskId)

  await checkReferenceFileSizes(services.store, references)
  if (modelId === SEEDANCE_25_CLOUD_MODEL_ID) await validateSeedance25ReferenceImages(services.store, references, control.signal)
  if (!taskId) emit(referenceMediaCount > 0 ? { stage: 'uploading_references', referenceMediaCount } : { stage: 'submitting' })
  const quote = await prepareCloudVideoQuote(run, video)
  const runId = toText(request.runId) || randomUUID()
  const place = taskPlace(run.ownership.workspaceId, request.windowId)
  const prompt = request.prompt.trim()
  const input = {
    prompt,
    model_id: modelId,
    duration_seconds: video.durationSeconds,
    aspect_ratio: quote?.aspectRatio ?? video.aspectRatio,
  }
  if (!taskId) {
    const input_json = { ...input, reference_asset_ids: [], options }
    const preparation = { kind: 'video_generation', ...place, idempotency_key: `${runId}:prepare-video`, input_json } as const
    taskId = (await prepareTask(client, preparation).catch(throwCloudReferencePreparationFailure)).id
    emit({ stage: 'uploading_references', taskId, providerStatus: 'pending' })
  }

  const lockedCredits = quote ? readNumber((await lockVideoInputQuote(client, taskId, quote.lockRequest)).credits) : null
  const onUploadStart = () => emit({ stage: 'uploading_references', taskId, referenceMediaCount })
  const { assetIds, videoSeconds } = await prepareScreenedReferences({ client, store: services.store, taskId, references, onUploadStart })
  for (const [index, reference] of references.entries()) {
    if (isBilledByLength(reference, request, quote !== undefined)) await verifyVideoReference(client, taskId, assetIds[index]!)
  }
  const { maxCredits, upscaleFactor } = readAgreedTerms(request)
  const enhances = isVideoUpscaleModel(modelId)
  const sections = composeCloudVideoPromptSections({
    ...{ prompt, locale: options.locale, references, durationSeconds: video.durationSeconds },
    isToldInFirstPerson: request.isToldInFirstPerson,
  })
  const submission = {
    task_id: taskId,
    ...input,
    ...place,
    idempotency_key: runId,
    reference_asset_ids: assetIds,
    world_references: [],
    options: {
      ...options,
      max_credits: lockedCredits ?? maxCredits ?? (enhances ? undefined : await computeMaxCredits(run, video, videoSeconds)),
      ...(enhances && { target_kind: 'video_upscale', upscale_factor: upscaleFactor }),
      reference_descriptors: buildCloudReferenceDescriptors(references, assetIds),
      prompt_sections: sections.length > 0 ? sections : undefined,
    },
  }

  control.beginSubmission()
  emit({ stage: 'submitting', taskId })
  return services.connection.submitTask(() => createMediaTask(client, 'video', submission)).catch(throwCloudSubmissionFailure)
}

export function normalizeCloudVideoDuration(seconds = 0): number {
  return seconds > 0 && seconds <= MAX_REQUESTED_VIDEO_DURATION_SECONDS ? seconds : DEFAULT_KIE_VIDEO_DURATION_SECONDS
}

function describeVideo({ client }: MediaRun, request: VideoGenerationRequest, references: CloudReference[]): PricedVideo {
  return {
    request,
    resolution: toText(request.cloudResolution) || (request.resolution ?? client.config.videoResolution),
    durationSeconds: normalizeCloudVideoDuration(request.durationSeconds),
    aspectRatio: toClosestVideoAspectRatioId(request.aspectRatio),
    videoHashes: references.filter(({ mediaKind }) => mediaKind === 'video').map(({ blobHash }) => blobHash),
  }
}

function videoOptions({ request, resolution, videoHashes }: PricedVideo) {
  const { videoOperation: operation, promptContext } = request
  if (operation && !videoHashes.includes(operation.sourceBlobHash)) {
    throw new CloudGenerationError('The original video is missing from the resolved references.', {
      code: 'VIDEO_OPERATION_SOURCE_REQUIRED',
    })
  }
  return {
    resolution,
    generate_audio: request.generateAudio !== false,
    voice_mode: request.voiceMode ?? 'voice_reference',
    locale: request.locale ?? 'zh',
    original_prompt: readString(request.generationSource, 'originalPrompt') ?? request.prompt.trim(),
    dialogue_or_narration: readString(promptContext, 'dialogueOrNarration'),
    speech_mode: promptContext?.speechMode,
    frame_generation_mode: request.frameGenerationMode ?? 'multi_reference',
    video_operation: operation && {
      mode: operation.mode,
      source_video_index: videoHashes.indexOf(operation.sourceBlobHash),
      preserve_other_content: operation.preserveOtherContent,
      direction: operation.direction,
    },
  }
}

/** The service measures such a video itself before it takes the task. */
function isBilledByLength({ mediaKind, blobHash }: CloudReference, { videoOperation }: VideoGenerationRequest, isQuoted: boolean): boolean {
  return mediaKind === 'video' && (isQuoted || (blobHash === videoOperation?.sourceBlobHash && videoOperation.mode !== 'extend'))
}
