import type { VideoGenerationRequest, VideoProvider } from '#schema/generation/media-requests'
import { isMediaProviderId } from '#schema/generation/own-key-providers'
import type { ProgressListener } from '#schema/generation/progress'
import type { GeneratedVideoAsset } from '#schema/generation/results'
import { isVideoUpscaleSource, resolveCloudUpscaleModelId } from '#schema/generation/upscale-models'
import { assertLocalVideoModelProviderCompatibility, normalizeVideoModelForProvider } from '#schema/generation/video-models'
import { assertDependentShotContinuityReference } from '#schema/production/shots/shot-dependency-check'
import { omitVideoStyleReferenceMedia } from '#schema/production/styles/style-media-omission'
import { isOneOf, type JsonRecord } from '#schema/record-reading'
import { isMediaTaskId } from '../provider-keys'
import { generateVideoInput } from './inputs/media-inputs'
import { isCatalogueProtocol, type RouteServices, stampOwnKeyOwnership } from './route-services'
import { validateVideoOperation } from './validate-video-operation'
import { withComposedPrompt, withLeadLine, withoutVoicesAlone } from './video-provider-prompt'

/** What is settled, and refused, before the run starts, for a request whose mode is frozen. */
export function admitVideoRequest(given: VideoGenerationRequest): VideoGenerationRequest {
  if (given.cloudTaskId || given.cloudRecoveryOnly) return { ...given, generationMode: 'cloud' }
  if (given.resumeTaskId && (given.generationMode === 'cloud' || isMediaTaskId(given.resumeTaskId))) return given
  const request = given.resumeTaskId ? given : omitVideoStyleReferenceMedia(withEnhancementModel(given))
  assertContinuity(request)
  return request
}

export async function executeVideoGeneration(
  services: RouteServices,
  given: VideoGenerationRequest,
  onProgress: ProgressListener,
): Promise<GeneratedVideoAsset> {
  const { resumeTaskId, cloudTaskId } = given
  const inCloud = given.generationMode === 'cloud'
  if (!inCloud && isMediaTaskId(resumeTaskId)) return services.adapters.mediaProtocol().generateVideo(given, onProgress)

  const enhances = isVideoUpscaleSource(given.generationSource, given.runId)
  const cloudProgress = withVideoProvider('cloud', onProgress)
  if ((inCloud || enhances) && (given.cloudRecoveryOnly || cloudTaskId || resumeTaskId)) {
    const { resumeTaskId: _resumed, referenceImages: _images, referenceMedia: _media, ...request } = given
    const taskId = enhances ? cloudTaskId || resumeTaskId : resumeTaskId || cloudTaskId
    const recovery = { ...request, generationMode: 'cloud', cloudTaskId: taskId } as const
    return services.cloud.recoverVideo(recovery, cloudProgress, (recorded) => prepareRecordedRequest(services, recorded))
  }
  if (enhances) return services.cloud.generateVideo(given, cloudProgress)

  const request = await prepareForModel(services, given)
  if (inCloud) return services.cloud.generateVideo(request, cloudProgress)
  return generateWithOwnKey(services, stampOwnKeyOwnership(services.store, request), onProgress)
}

function withVideoProvider(provider: VideoProvider, onProgress: ProgressListener): ProgressListener {
  return (event) => onProgress({ ...event, provider: event.provider ?? provider })
}

async function prepareForModel(services: RouteServices, request: VideoGenerationRequest): Promise<VideoGenerationRequest> {
  if (!request.resumeTaskId) await validateVideoOperation(request, services)
  return withComposedPrompt(await services.prepareReferenceAudio(withoutVoicesAlone(request)))
}

/** A request is recorded as the interface sent it. To be paid for after a restart, it first goes the way of a new one. */
async function prepareRecordedRequest(services: RouteServices, recorded: JsonRecord): Promise<VideoGenerationRequest> {
  const admitted = admitVideoRequest({ ...generateVideoInput(recorded), generationMode: 'cloud' })
  const cloudModelId = admitted.cloudModelId ?? services.store.settings.getGenerationSettings().cloudModelDefaults.video ?? undefined
  const request = { ...admitted, cloudModelId }
  return isVideoUpscaleSource(request.generationSource, request.runId) ? request : prepareForModel(services, request)
}

async function generateWithOwnKey({ keys, adapters }: RouteServices, composed: VideoGenerationRequest, onProgress: ProgressListener) {
  const { resumeTaskId, resumeProvider, videoOperation } = composed
  const ordered = resumeTaskId && (await keys.orderedVideos.find(resumeTaskId))
  const known = ordered ? ordered.provider : resumeProvider
  const provider = isOneOf(['kie', 'runway', 'volcengine'] as const, known) ? known : (await keys.getRouting()).video
  if (videoOperation && !resumeTaskId && provider !== 'volcengine' && provider !== 'kie') {
    throw new Error('[VIDEO_OPERATION_UNSUPPORTED] This local provider does not support video operations.')
  }
  const { model } = composed
  // What is only fetched is made already, and its node may name another provider's model.
  const request = withLeadLine(resumeTaskId && model ? { ...composed, model: normalizeVideoModelForProvider(provider, model) } : composed)
  if (
    !resumeTaskId &&
    isMediaProviderId(provider) &&
    isCatalogueProtocol((await keys.getMediaProviderConfig('video', provider)).mediaProtocol)
  ) {
    if (videoOperation) throw new Error('[VIDEO_OPERATION_UNSUPPORTED] This local protocol does not support video operations.')
    return adapters.mediaProtocol(provider).generateVideo(request, onProgress)
  }

  if (!resumeTaskId) assertLocalVideoModelProviderCompatibility(provider, request.model)
  // OpenRouter's own tasks have receipts.
  const served = isMediaProviderId(provider) ? 'kie' : provider
  const adapter = adapters.videos[served]
  const progress = withVideoProvider(served, onProgress)
  return resumeTaskId ? adapter.resumeVideoTask(resumeTaskId, request, progress) : adapter.generateVideo(request, progress)
}

/** Only the cloud enhances videos. */
function withEnhancementModel(request: VideoGenerationRequest): VideoGenerationRequest {
  const { generationSource, runId, cloudModelId } = request
  if (!isVideoUpscaleSource(generationSource, runId)) return request
  return {
    ...request,
    generationMode: 'cloud',
    cloudModelId: resolveCloudUpscaleModelId('video', cloudModelId, generationSource?.upscaleModelId),
  }
}

function assertContinuity({ generationContract, referenceImages = [], referenceMedia = [] }: VideoGenerationRequest): void {
  assertDependentShotContinuityReference(generationContract, [...referenceImages, ...referenceMedia])
}
