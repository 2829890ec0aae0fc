import type { CloudGenerationAccount, CloudImageModel, CloudVideoModel } from '#schema/generation/cloud-account'
import { selectableCloudVideoModels } from '#schema/generation/cloud-video-options'
import type { GenerationMode } from '#schema/generation/media-requests'
import { MAX_VIDEO_DURATION_SECONDS, MIN_VIDEO_DURATION_SECONDS } from '#schema/generation/video-models'
import type { CapabilityService } from '../../capabilities'

export interface CloudImageItem {
  modelId?: string
  resolution: string
  targetKind?: string
}

export interface CloudVideoItem {
  modelId?: string
  resolution: string
  durationSeconds: number
  aspectRatio?: string
  generateAudio?: boolean
}

export const modelUnavailable = (message: string) => new Error(`[MCP_MODEL_UNAVAILABLE] ${message}`)
export const optionsUnsupported = (message: string) => new Error(`[MCP_MODEL_OPTIONS_UNSUPPORTED] ${message}`)
export const routeMismatch = (message: string) => new Error(`[MCP_MODEL_ROUTE_MISMATCH] ${message}`)

/** Who pays for a call. It is asked once, so that a change of the settings cannot switch a call that is under way. */
export function freezeGenerationMode(capabilities: CapabilityService, mode: GenerationMode | undefined): GenerationMode {
  return capabilities.usesCloudGeneration(mode) ? 'cloud' : 'local_byok'
}

export function requestedMcpModelId(
  { modelId, cloudModelId, model }: { modelId?: string; cloudModelId?: string; model?: string },
  route: GenerationMode,
): string | undefined {
  if (cloudModelId && route !== 'cloud')
    throw routeMismatch('cloudModelId requires generationMode=cloud. Use modelId for the configured local provider.')
  if (model && route === 'cloud') {
    throw routeMismatch('model is the legacy local video selector. For cloud generation use modelId from get_generation_capabilities.')
  }
  const [selector, ...others] = new Set([modelId, cloudModelId, model].filter(Boolean))
  if (others.length > 0) throw new Error('[MCP_MODEL_CONFLICT] Model selectors disagree. Pass one modelId.')
  return selector
}

export function resolveCloudImageModelForRequest(account: CloudGenerationAccount, item: CloudImageItem): CloudImageModel | undefined {
  const { modelId, resolution, targetKind = 'image' } = item
  if (!modelId) return undefined
  const model = account.imageModels.find(({ id, available }) => id === modelId && available)
  if (!model) throw modelUnavailable(`Image model ${modelId} is unknown or offline. Call get_generation_capabilities.`)
  if (!allows(model.targetKinds, targetKind)) throw optionsUnsupported(`Image model ${modelId} does not support target ${targetKind}.`)
  if (!allows(model.limits.supportedResolutions, resolution))
    throw optionsUnsupported(`Image model ${modelId} does not support ${resolution}.`)
  return model
}

/** The model that is named, else the first that fits. */
export function resolveCloudVideoModelForRequest(account: CloudGenerationAccount, item: CloudVideoItem): CloudVideoModel | undefined {
  const { modelId } = item
  const offered = selectableCloudVideoModels(account.videoModels)
  if (!modelId) return offered.find((model) => fits(model, item))
  const model = offered.find(({ id }) => id === modelId)
  if (!model) throw modelUnavailable(`Video model ${modelId} is unknown or offline. Call get_generation_capabilities.`)
  if (fits(model, item)) return model
  throw optionsUnsupported(`Video model ${modelId} does not support the requested duration, resolution, aspect ratio or audio setting.`)
}

function fits(
  { limits, audioGenerationMode }: CloudVideoModel,
  { durationSeconds, resolution, aspectRatio, generateAudio }: CloudVideoItem,
): boolean {
  return (
    durationSeconds >= (limits.minDurationSeconds ?? MIN_VIDEO_DURATION_SECONDS) &&
    durationSeconds <= (limits.maxDurationSeconds ?? MAX_VIDEO_DURATION_SECONDS) &&
    allows(limits.supportedResolutions, resolution) &&
    (aspectRatio === undefined || allows(limits.supportedAspectRatios, aspectRatio)) &&
    (generateAudio === undefined || audioGenerationMode !== (generateAudio ? 'unsupported' : 'always'))
  )
}

/** A model that lists nothing allows everything. */
function allows(listed: readonly string[], value: string): boolean {
  return listed.length === 0 || listed.some((item) => item.trim().toLowerCase() === value.trim().toLowerCase())
}
