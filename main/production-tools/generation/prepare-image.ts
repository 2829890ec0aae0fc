import { SEEDREAM_IMAGE_MODEL_LITE, SEEDREAM_IMAGE_MODEL_PRO } from '#schema/generation/image-models'
import { type ImageGenerationRequest, LOCAL_IMAGE_PROVIDERS } from '#schema/generation/media-requests'
import { DEFAULT_KIE_IMAGE_RESOLUTION, IMAGE_RESOLUTION_IDS } from '#schema/generation/resolutions'
import { isOneOf } from '#schema/record-reading'
import { completeFromNode, resolveMcpImageCanvasTarget } from '../canvas/image-target'
import type { NodeTarget } from '../canvas/project-canvas'
import { findProject, requireWorld } from '../lookups'
import type { ProductionServices } from '../production-services'
import { resolveMcpImageGenerationInput } from './image-input'
import {
  freezeGenerationMode,
  modelUnavailable,
  optionsUnsupported,
  requestedMcpModelId,
  resolveCloudImageModelForRequest,
} from './model-choice'
import { assertRequestResolves } from './request-entities'
import type { ImageToolRequest } from './request-schemas'
import { resolveMcpWorldImageTarget, type WorldImageTarget } from './world-image-target'

export interface PreparedImageGeneration {
  input: ImageGenerationRequest
  target?: WorldImageTarget
  canvasTarget?: NodeTarget
  /** Whether the request leaves open what the picture is drawn from. */
  hasOpenReferences?: boolean
}

type ModelChoice = Pick<ImageGenerationRequest, 'resolution' | 'cloudModelId' | 'localModelId' | 'localProvider'>

const SEEDREAM_IMAGE_MODELS = [SEEDREAM_IMAGE_MODEL_LITE, SEEDREAM_IMAGE_MODEL_PRO]

/** Fixes all about a request and checks what can be checked. It writes nothing and spends nothing. */
export async function prepareImageGeneration(services: ProductionServices, given: ImageToolRequest): Promise<PreparedImageGeneration> {
  const { localStore: store, capabilityService } = services
  const canvasTarget = resolveMcpImageCanvasTarget(store, given)
  const request = completeFromNode(store, given, canvasTarget)
  const generationMode = freezeGenerationMode(capabilityService, request.generationMode)
  const modelId = requestedMcpModelId(request, generationMode)
  const choice = await (generationMode === 'cloud' ? chooseCloudModel : chooseOwnModel)(services, request, modelId)
  const target = resolveMcpWorldImageTarget(store, request)
  assertRequestResolves(store, request)
  const completed = resolveMcpImageGenerationInput(store, request, target)
  if (choice.localProvider === 'kie' && completed.referenceImages?.length && modelId?.includes('text-to-image')) {
    throw optionsUnsupported('Reference images require an image-to-image KIE model; select its exact modelId, or pass referenceImages [].')
  }
  const { workspaceId } = (target ? requireWorld(store, target.worldId).world : findProject(store, canvasTarget?.projectId)) ?? {}
  const input = { ...completed, resolution: request.resolution, ...choice, generationMode, workspaceId }
  return { input, target, canvasTarget, hasOpenReferences: !request.referenceImages }
}

async function chooseCloudModel(
  { localStore, capabilityService }: ProductionServices,
  request: ImageToolRequest,
  named?: string,
): Promise<ModelChoice> {
  const modelId = named ?? localStore.settings.getGenerationSettings().cloudModelDefaults.image
  if (!modelId) return {}
  const account = await capabilityService.getCloudGenerationAccount()
  const modelDefault = account.imageModels.find(({ id }) => id === modelId)?.limits.defaultResolution?.toUpperCase()
  const resolution = request.resolution ?? (isOneOf(IMAGE_RESOLUTION_IDS, modelDefault) ? modelDefault : DEFAULT_KIE_IMAGE_RESOLUTION)
  resolveCloudImageModelForRequest(account, { modelId, resolution, targetKind: request.targetAsset?.kind })
  return { cloudModelId: modelId, resolution }
}

async function chooseOwnModel(
  { capabilityService }: ProductionServices,
  _request: ImageToolRequest,
  modelId?: string,
): Promise<ModelChoice> {
  if (!modelId) return {}
  const { image: provider } = await capabilityService.getLocalGenerationRouting()
  if (provider === 'seedream' && !SEEDREAM_IMAGE_MODELS.includes(modelId)) {
    throw modelUnavailable(`${modelId} is not supported by the active Seedream image provider.`)
  }
  return { localModelId: modelId, localProvider: isOneOf(LOCAL_IMAGE_PROVIDERS, provider) ? provider : undefined }
}
