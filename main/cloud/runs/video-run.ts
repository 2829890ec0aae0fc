import { createTovanAssetUrl } from '#schema/blob-hash'
import { failureMessage, normalizeGenerationError } from '#schema/generation/generation-error'
import { toClosestVideoAspectRatioId } from '#schema/generation/media-aspect-ratios'
import type { VideoGenerationRequest } from '#schema/generation/media-requests'
import type { ProgressListener } from '#schema/generation/progress'
import type { GeneratedVideoAsset } from '#schema/generation/results'
import { omitVideoStyleReferenceMedia } from '#schema/production/styles/style-media-omission'
import { type JsonRecord, readBoolean, readString, toText } from '#schema/record-reading'
import { videoCompletion, withStoredKind } from '../../media-providers'
import { isTransientCloudHttpError } from '../api/cloud-generation-error'
import { normalizeCloudVideoReferences } from '../references/cloud-references'
import { resolveCloudWorldReferences } from '../references/world-references'
import { storeTaskResults } from '../results/store-results'
import type { CloudProgress } from '../tasks/cloud-progress'
import { isTaskPending } from '../tasks/confirm-task'
import type { GenerationSubmissionControl } from '../tasks/submission'
import type { CompletedCloudTask } from '../tasks/wait-for-task'
import { beginMediaRun, type CloudServices, followTask, type MediaRun, requirePrompt } from './cloud-run'
import { normalizeCloudVideoDuration, submitVideo } from './video-submission'

/** A request with a task id completes that task when it is still pending, and otherwise only follows it. */
export async function executeVideoGeneration(
  services: CloudServices,
  given: VideoGenerationRequest,
  onProgress: ProgressListener,
  control: GenerationSubmissionControl,
): Promise<GeneratedVideoAsset> {
  const run = beginMediaRun(services, 'video', given, onProgress, control.signal)
  const { client, emit } = run
  requirePrompt(given.prompt, 'Video')
  await services.connection.resolveCloudOwnerId(client.config)
  const { request, references } = withCurrentReferences(run, given)
  let taskId = toText(given.cloudTaskId)
  if (!taskId || (await isTaskPending(client, taskId, emit))) {
    taskId = await submitVideo(run, request, references, control).catch((error: unknown) => {
      control.signal.throwIfAborted()
      emitCloudPreSubmissionFailure(error, emit)
      throw error
    })
  }
  emit({ stage: 'submitted', taskId })
  return materializeCloudVideoTask(run, request, await followTask(run, taskId, emit), {
    source: readString(request.generationSource, 'source') ?? 'cloud_video_generation',
    providerPrompt: toText(request.providerPromptOverride) || request.prompt.trim(),
  })
}

/** `origin` is added to the video's generation source. */
export async function materializeCloudVideoTask(
  run: MediaRun,
  request: VideoGenerationRequest,
  task: CompletedCloudTask,
  origin: JsonRecord,
): Promise<GeneratedVideoAsset> {
  const durationSeconds = normalizeCloudVideoDuration(request.durationSeconds)
  const aspectRatio = toClosestVideoAspectRatioId(request.aspectRatio)
  const generationSource = { ...request.generationSource, aspectRatio, durationSeconds, windowId: request.windowId, ...origin }
  const [result] = await storeTaskResults(run, task, { kind: 'video', prompt: request.prompt.trim(), durationSeconds, generationSource })
  const video = { ...result!, videoUrl: createTovanAssetUrl(result!.blobHash) }
  run.emit({ ...videoCompletion(video), taskId: task.id })
  return video
}

/** A task that is prepared already keeps the pictures that its world had then. */
function withCurrentReferences({ services: { store } }: MediaRun, given: VideoGenerationRequest) {
  const { referenceImages = [], referenceMedia = [], ...plain } = omitVideoStyleReferenceMedia(given)
  const picked = normalizeCloudVideoReferences([...referenceImages, ...referenceMedia])
  const current = given.cloudTaskId ? picked : resolveCloudWorldReferences(picked, (id) => store.worlds.getWorld(id))
  const request = omitVideoStyleReferenceMedia({ ...plain, referenceMedia: current })
  return { request, references: normalizeCloudVideoReferences(request.referenceMedia.map((reference) => withStoredKind(reference, store))) }
}

function emitCloudPreSubmissionFailure(error: unknown, emit: CloudProgress): void {
  const coded = normalizeGenerationError(error)
  emit({
    stage: 'failed',
    errorMessage: failureMessage(error),
    errorDetail: readString(error, 'detail'),
    errorCode: readString(error, 'code') ?? (coded.code === 'GENERATION_FAILED' ? 'CLOUD_GENERATION_PREPARATION_FAILED' : coded.code),
    retryable: readBoolean(error, 'retryable') ?? isTransientCloudHttpError(error),
  })
}
