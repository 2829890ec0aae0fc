import { randomUUID } from 'node:crypto'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { DEFAULT_CLOUD_IMAGE_MODEL_ID } from '#schema/generation/cloud-model-choice'
import { IMAGE_BATCH_MODEL_ID, withImageGenerationBatch } from '#schema/generation/image-batch'
import { DEFAULT_IMAGE_ASPECT_RATIO_ID } from '#schema/generation/media-aspect-ratios'
import type { ImageGenerationRequest } from '#schema/generation/media-requests'
import type { ProgressListener } from '#schema/generation/progress'
import type { GeneratedImageAsset } from '#schema/generation/results'
import { TOPAZ_IMAGE_MODEL_ID, topazImageTier } from '#schema/generation/upscale-models'
import { omitImageStyleReferenceMedia } from '#schema/production/styles/style-media-omission'
import { readString, toText } from '#schema/record-reading'
import { imageCompletion } from '../../media-providers'
import { createMediaTask, prepareTask, taskPlace } from '../api/task-endpoints'
import { buildCloudReferenceDescriptors, normalizeCloudImageReferences } from '../references/cloud-references'
import { checkReferenceFileSizes } from '../references/check-image-sizes'
import { prepareScreenedReferences } from '../references/upload-references'
import { resolveCloudWorldReferences } from '../references/world-references'
import { storeTaskResults } from '../results/store-results'
import { closeUnsubmittedCloudTask, isTaskPending } from '../tasks/confirm-task'
import { throwCloudReferencePreparationFailure, throwCloudSubmissionFailure } from '../tasks/submission'
import { beginMediaRun, type CloudServices, followTask, type MediaRun, readAgreedTerms, requirePrompt } from './cloud-run'

/** With a task id it follows that task, and neither uploads nor submits. */
export async function generateCloudImage(
  services: CloudServices,
  given: ImageGenerationRequest,
  onProgress: ProgressListener,
): Promise<GeneratedImageAsset> {
  const run = beginMediaRun(services, 'image', given, onProgress)
  const { client, emit } = run
  let taskId = toText(given.cloudTaskId)
  if (!taskId) requirePrompt(given.prompt, 'Image')
  await services.connection.resolveCloudOwnerId(client.config)
  emit({ stage: 'submitting' })
  const request = taskId ? given : withCurrentReferences(run, given)
  if (!taskId) taskId = await submitImage(run, request)
  else if (await isTaskPending(client, taskId, emit)) await closeUnsubmittedCloudTask(client, taskId, emit)
  emit({ stage: 'submitted', taskId })

  const { windowId, targetKind, aspectRatio = DEFAULT_IMAGE_ASPECT_RATIO_ID, generationSource } = request
  const source = readString(generationSource, 'source') ?? 'cloud_image_generation'
  const results = await storeTaskResults(run, await followTask(run, taskId, emit), {
    kind: 'image',
    prompt: request.prompt.trim(),
    generationSource: { ...generationSource, source, aspectRatio, windowId, targetKind },
  })
  const image = withImageGenerationBatch(results.map((result) => ({ ...result, imageUrl: createTovanAssetUrl(result.blobHash) })))
  emit({ ...imageCompletion(image), taskId })
  return image
}

/** Resolving can turn up a style picture too. */
function withCurrentReferences({ services: { store } }: MediaRun, given: ImageGenerationRequest): ImageGenerationRequest {
  const request = omitImageStyleReferenceMedia(given)
  const references = normalizeCloudImageReferences(request.referenceImages)
  return omitImageStyleReferenceMedia({
    ...request,
    referenceImages: resolveCloudWorldReferences(references, (id) => store.worlds.getWorld(id)),
  })
}

async function submitImage(run: MediaRun, request: ImageGenerationRequest): Promise<string> {
  const { client, services, modelId } = run
  const runId = toText(request.runId) || randomUUID()
  const references = normalizeCloudImageReferences(request.referenceImages)
  await checkReferenceFileSizes(services.store, references)
  const place = taskPlace(run.ownership.workspaceId, request.windowId)
  const input = { prompt: request.prompt.trim(), model_id: modelId }
  const options = {
    aspectRatio: request.aspectRatio ?? DEFAULT_IMAGE_ASPECT_RATIO_ID,
    resolution: request.resolution ?? (modelId === IMAGE_BATCH_MODEL_ID ? '1K' : '2K'),
    target_kind: toText(request.targetKind) || undefined,
  }
  const { id: taskId } = await prepareTask(client, {
    kind: 'image_generation',
    ...place,
    provider: cloudImageProviderForModelId(modelId),
    idempotency_key: `${runId}:prepare-image`,
    input_json: { ...input, asset_ids: [], options },
  }).catch(throwCloudReferencePreparationFailure)
  run.emit({ stage: 'submitted', taskId, providerStatus: 'pending' })

  const copies = canOptimizeCloudImageReferences(request, modelId) ? services.uploadCopies : undefined
  const { assetIds } = await prepareScreenedReferences({ client, store: services.store, taskId, references, copies })
  const submission = {
    task_id: taskId,
    ...input,
    ...place,
    idempotency_key: runId,
    asset_ids: assetIds,
    world_references: [],
    options: {
      ...options,
      ...(modelId === TOPAZ_IMAGE_MODEL_ID && topazOptions(request, options.resolution)),
      reference_descriptors: buildCloudReferenceDescriptors(references, assetIds),
    },
  }
  return services.connection.submitTask(() => createMediaTask(client, 'image', submission)).catch(throwCloudSubmissionFailure)
}

function topazOptions(request: ImageGenerationRequest, resolution: string) {
  const { upscaleFactor, maxCredits } = readAgreedTerms(request)
  const { sourceWidth, sourceHeight } = request.generationSource ?? {}
  const tier = topazImageTier(Number(sourceWidth), Number(sourceHeight), Number(upscaleFactor))
  return { resolution: tier ?? resolution, upscale_factor: upscaleFactor, max_credits: maxCredits }
}

/** Edits and asset sheets need every pixel. */
function canOptimizeCloudImageReferences({ windowId, targetKind = 'shot_concept' }: ImageGenerationRequest, modelId: string): boolean {
  return windowId !== undefined && targetKind === 'shot_concept' && modelId === DEFAULT_CLOUD_IMAGE_MODEL_ID
}

function cloudImageProviderForModelId(modelId: string): string {
  if (modelId === IMAGE_BATCH_MODEL_ID) return 'youchuan-image'
  return modelId.startsWith('image-model-seedream-5-') ? 'seedream-image' : 'kie-image'
}
