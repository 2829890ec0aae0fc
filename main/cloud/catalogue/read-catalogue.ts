import type {
  CloudGenerationAccount,
  CloudImageModel,
  CloudModel,
  CloudScriptModel,
  CloudVideoModel,
} from '#schema/generation/cloud-account'
import { REFERENCE_MEDIA_KINDS } from '#schema/generation/media-requests'
import { isOneOf, type JsonRecord, readEnum, readString, toList, toRecord, toTexts } from '#schema/record-reading'
import type { CloudGenerationConfig } from '../cloud-config'
import { normalizeCreditMap, normalizePricingDetails, normalizeVideoPromptPolishPricing, readNumber } from './read-pricing'

type ConfiguredModels = Pick<CloudGenerationConfig, 'imageModelId' | 'videoModelId' | 'scriptModelId'>
type ModelSections = Record<'pricing' | 'limits' | 'kwargs', JsonRecord>

/** From the service's two answers, of which one that didn't come is empty. */
export function readCloudAccount(capabilities: JsonRecord, balance: JsonRecord, config: ConfiguredModels): CloudGenerationAccount {
  const entries = toList(capabilities.generation_models).map(toRecord)
  const imageModels = readModels(entries, 'image_generation', normalizeCloudImageModel)
  const videoModels = readModels(entries, 'video_generation', normalizeCloudVideoModel)
  const scriptModels = readModels(entries, 'script_generation', normalizeCloudScriptModel)
  const videoPrices = selectModel(videoModels, config.videoModelId)?.pricing
  return {
    balanceCredits: readNumber(balance.balance_credits),
    imageModels,
    videoModels,
    scriptModels,
    imageCreditsByResolution:
      imageModels.find(({ id, available }) => id === config.imageModelId && available)?.pricing.creditsByResolution ?? {},
    videoCreditsPer10SecondsByResolution: videoPrices?.creditsPer10SecondsByResolution ?? {},
    videoCreditsPer30SecondsByResolution: videoPrices?.creditsPer30SecondsByResolution ?? {},
    scriptGenerationCredits: selectModel(scriptModels, config.scriptModelId)?.pricing.creditsPerCall ?? null,
    videoPromptPolishPricing: normalizeVideoPromptPolishPricing(capabilities.video_prompt_polish_pricing),
    fetchedAt: new Date().toISOString(),
  }
}

function readModels<Model>(entries: JsonRecord[], kind: string, normalize: (model: CloudModel, sections: ModelSections) => Model): Model[] {
  return entries.flatMap((entry) => {
    const [id, name] = [readString(entry, 'id'), readString(entry, 'name')]
    if (entry.kind !== kind || !id || !name) return []
    const sections = { pricing: toRecord(entry.pricing), limits: toRecord(entry.limits), kwargs: toRecord(entry.kwargs) }
    return [normalize({ id, name, available: entry.available === true, ...normalizePricingDetails(entry) }, sections)]
  })
}

function selectModel<Model extends CloudModel>(models: Model[], configuredId: string): Model | undefined {
  return models.find(({ id }) => id === configuredId) ?? models.find(({ available }) => available) ?? models[0]
}

function normalizeCloudImageModel(model: CloudModel, { pricing, limits, kwargs }: ModelSections): CloudImageModel {
  const imageLimits = [limits.max_reference_images, kwargs.maxInputImageNumber].flatMap((limit) => readNumber(limit) ?? [])
  return {
    ...model,
    targetKinds: toTexts(kwargs.targetKinds),
    pricing: {
      creditsPerCall: readNumber(pricing.credits_per_call),
      creditsByResolution: normalizeCreditMap(pricing.credits_by_resolution),
    },
    limits: { ...readCommonLimits(limits), maxReferenceImages: imageLimits.length > 0 ? Math.min(...imageLimits) : null },
  }
}

function normalizeCloudVideoModel(model: CloudModel, { pricing, limits, kwargs }: ModelSections): CloudVideoModel {
  return {
    ...model,
    audioGenerationMode: readEnum(kwargs, ['always', 'unsupported'], 'audioGeneration') ?? 'optional',
    pricing: {
      creditsPerSecond: readNumber(pricing.credits_per_second),
      creditsPer10SecondsByResolution: normalizeCreditMap(pricing.credits_per_10_seconds_by_resolution),
      creditsPer30SecondsByResolution: normalizeCreditMap(pricing.credits_per_30_seconds_by_resolution),
    },
    limits: {
      ...readCommonLimits(limits),
      minReferenceAssets: readNumber(limits.min_reference_assets),
      maxReferenceImages: readNumber(limits.max_reference_images),
      maxReferenceVideos: readNumber(limits.max_reference_videos),
      maxReferenceAudios: readNumber(limits.max_reference_audios),
      supportedReferenceKinds: toList(limits.supported_reference_kinds).filter((kind) => isOneOf(REFERENCE_MEDIA_KINDS, kind)),
      minDurationSeconds: readNumber(limits.min_duration_seconds),
      maxDurationSeconds: readNumber(limits.max_duration_seconds),
      // Older services don't say.
      supportsMultiShotTimeline: limits.supports_multi_shot_timeline !== false,
      recommendedMultiShotDurationSeconds: readNumber(limits.recommended_multi_shot_duration_seconds),
      maxMultiShotSegments: readNumber(limits.max_multi_shot_segments),
      supportedAspectRatios: toTexts(limits.supported_aspect_ratios),
    },
  }
}

function normalizeCloudScriptModel(model: CloudModel, { pricing }: ModelSections): CloudScriptModel {
  return { ...model, pricing: { creditsPerCall: readNumber(pricing.credits_per_call) } }
}

function readCommonLimits(limits: JsonRecord) {
  return {
    maxReferenceAssets: readNumber(limits.max_reference_assets),
    defaultResolution: readString(limits, 'default_resolution') ?? null,
    supportedResolutions: toTexts(limits.supported_resolutions),
  }
}
