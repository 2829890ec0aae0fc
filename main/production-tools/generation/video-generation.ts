import { readProviderTaskId } from '#schema/canvas/generation-state/run-ownership'
import { asNode } from '#schema/canvas/node-data'
import { VIDEO_PROVIDERS, type VideoGenerationRequest } from '#schema/generation/media-requests'
import { VIDEO_RESOLUTION_IDS } from '#schema/generation/resolutions'
import { DEFAULT_KIE_VIDEO_GENERATE_AUDIO } from '#schema/generation/video-models'
import { setFields } from '#schema/production/set-fields'
import { isShotNativeSpeechEnabled } from '#schema/production/shots/shot-generation-contract'
import { isOneOf } from '#schema/record-reading'
import type { LocalStore } from '../../store'
import { findWindow, type NodeTarget, requireCanvas } from '../canvas/project-canvas'
import { ensureMcpVideoCanvasWindow, queueVideoNode } from '../canvas/video-target'
import type { ProductionServices } from '../production-services'
import type { PreparedVideoGeneration } from './prepare-video'
import type { ShownGeneration } from './shown-run'
import { joinReferences, resolveMcpVideoPromptContext, resolveMcpVideoReferenceMedia } from './video-context'

/** Lays the shot's episode out where that is needed. World and shot are read when the run starts, not when it is queued. */
export function videoGeneration(
  { localStore: store, capabilityService }: ProductionServices,
  prepared: PreparedVideoGeneration,
  promptShape?: VideoGenerationRequest['promptShape'],
): ShownGeneration {
  return {
    ...onVideoNode(store, prepared),
    // A video that is collected later gets its generation source from the task.
    input: { ...prepared, generationSource: toVideoRequest(prepared).generationSource },
    generate: (onProgress, runId) =>
      capabilityService.generateVideo({ ...completeFromWorld(store, prepared), promptShape, runId }, onProgress),
  }
}

/** Follows a task with the provider that has it. It orders nothing. */
export function resumedVideo(services: ProductionServices, prepared: PreparedVideoGeneration, resumeTaskId: string): ShownGeneration {
  const shown = onVideoNode(services.localStore, prepared)
  return {
    ...shown,
    onlyFetches: true,
    input: { ...prepared, providerTaskId: resumeTaskId },
    generate: collectedVideo(services, prepared, resumeTaskId, shown.target),
  }
}

export function collectedVideo(
  { localStore, capabilityService }: Pick<ProductionServices, 'localStore' | 'capabilityService'>,
  prepared: PreparedVideoGeneration,
  resumeTaskId: string,
  target: NodeTarget | undefined,
): ShownGeneration['generate'] {
  const node = asNode(target && findWindow(requireCanvas(localStore, target.projectId).document, target.windowId), 'video-generation')
  // Only for tasks of which nothing else tells with whom they were ordered.
  const maker = node && readProviderTaskId(node.data) === resumeTaskId ? node.data.generationProvider : undefined
  const resumeProvider = isOneOf(VIDEO_PROVIDERS, maker) ? maker : undefined
  // What continues another shot was checked when it was ordered.
  const { generationContract: _checked, ...request } = toVideoRequest(prepared)
  return (onProgress, runId) =>
    capabilityService.generateVideo(
      { generateAudio: DEFAULT_KIE_VIDEO_GENERATE_AUDIO, ...request, resumeTaskId, resumeProvider, runId },
      onProgress,
    )
}

function onVideoNode(store: LocalStore, prepared: PreparedVideoGeneration): Pick<ShownGeneration, 'kind' | 'target' | 'queue'> {
  const { aspectRatio: aspectRatioId, generationMode, model: videoModel, cloudModelId } = prepared
  const settings = {
    aspectRatioId,
    generationAspectRatioId: aspectRatioId,
    generationMode,
    videoModel,
    cloudModelId,
    generationCloudModelId: cloudModelId,
  }
  return {
    kind: 'video',
    target: ensureMcpVideoCanvasWindow(store, prepared),
    queue: (node, taskId) => queueVideoNode(store, node, taskId, setFields(settings)),
  }
}

function toVideoRequest(prepared: PreparedVideoGeneration): VideoGenerationRequest {
  const { projectId, shotId, worldId, styleProfileId, canvasWindowId: _node, modelId: _selector, resolution, ...request } = prepared
  return {
    ...request,
    resolution: isOneOf(VIDEO_RESOLUTION_IDS, resolution) ? resolution : undefined,
    cloudResolution: request.generationMode === 'cloud' ? resolution : undefined,
    generationSource: { ...request.generationSource, ...setFields({ projectId, shotId, worldId, styleProfileId }) },
  }
}

/** The request as it will run, with the World's references before its own. */
export function completeFromWorld(store: LocalStore, prepared: PreparedVideoGeneration): VideoGenerationRequest {
  const request = toVideoRequest(prepared)
  const { generationSource: source = {}, generateAudio = DEFAULT_KIE_VIDEO_GENERATE_AUDIO, generationContract, voiceMode } = request
  const promptContext = resolveMcpVideoPromptContext(store, source, request.promptContext)
  const ofWorld = resolveMcpVideoReferenceMedia(store, request.prompt, source, {
    speechEnabled: isShotNativeSpeechEnabled(generateAudio, generationContract) && voiceMode !== 'model_native',
    dialogueOrNarration: promptContext?.dialogueOrNarration,
  })
  return { ...request, promptContext, ...joinReferences(ofWorld, request) }
}
