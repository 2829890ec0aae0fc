import { mediaModelCatalogPath } from '#schema/generation/media-api-address'
import { REFERENCE_MEDIA_KINDS } from '#schema/generation/media-requests'
import type { MediaCapability, MediaProtocol } from '#schema/generation/own-key-providers'
import type { MediaModelInfo } from '#schema/generation/provider-settings'
import {
  KIE_VIDEO_MODELS,
  MAX_VIDEO_DURATION_SECONDS,
  MIN_VIDEO_DURATION_SECONDS,
  videoResolutionsOf,
} from '#schema/generation/video-models'
import { VIDEO_ASPECT_RATIO_IDS } from '#schema/production/shots/shot-generation-contract'
import { type JsonRecord, numberOr, readString, toList, toRecord, toText, toTexts } from '#schema/record-reading'
import type { Fetch } from '../provider-http'
import { type MediaApiConfig, mediaJson } from './media-api'

type Abilities = Partial<MediaModelInfo>

export function isNanoBananaImageModel(id: string): boolean {
  return /nano[-_ ]?banana|gemini.*image/i.test(id)
}

/** The models whose limits are known. With `includeUnverified` also the others, as bare records. */
export async function listMediaModels(
  fetch: Fetch,
  config: MediaApiConfig,
  protocol: MediaProtocol,
  capability: MediaCapability,
  includeUnverified = false,
): Promise<MediaModelInfo[]> {
  if (protocol === 'kie') return capability === 'video' ? KIE_VIDEO_MODELS.map((id) => toModel(id, id, kieVideoAbilities(id))) : []
  const { data } = await mediaJson(fetch, config, mediaModelCatalogPath(protocol, capability))
  if (!Array.isArray(data)) throw new Error('[PROVIDER_UNAVAILABLE] Model catalog is missing data.')
  const models = new Map<string, { model: MediaModelInfo; isKnown: boolean }>()
  for (const row of data.map(toRecord)) {
    const { id, name } = row
    if (typeof id !== 'string' || id.trim() === '' || models.get(id)?.isKnown) continue
    const abilities = readAbilities(row, id, protocol, capability)
    if (abilities || includeUnverified) models.set(id, { model: toModel(id, toText(name) || id, abilities), isKnown: Boolean(abilities) })
  }
  if (!includeUnverified && data.length > 0 && models.size === 0) {
    throw new Error('[MEDIA_MODELS_UNSUPPORTED] The catalog has no models compatible with this media adapter.')
  }
  return [...models.values()].map(({ model }) => model)
}

/** The tag of the first OpenRouter endpoint that takes all these parameters. Another would drop some silently. */
export async function selectImageEndpoint(fetch: Fetch, config: MediaApiConfig, modelId: string, parameters: JsonRecord): Promise<string> {
  const { endpoints } = await mediaJson(fetch, config, `/images/models/${modelId.split('/').map(encodeURIComponent).join('/')}/endpoints`)
  for (const endpoint of toList(endpoints).map(toRecord)) {
    const tag = readString(endpoint, 'provider_tag')
    const described = toRecord(endpoint.supported_parameters)
    if (tag && Object.entries(parameters).every(([name, value]) => allows(toRecord(described[name]), value))) return tag
  }
  throw new Error('[GENERATION_INPUT_REJECTED] No image endpoint supports all selected parameters and references.')
}

function allows({ type, values, min, max }: JsonRecord, value: unknown): boolean {
  if (type === 'enum') return toTexts(values).includes(String(value))
  if (type === 'boolean') return typeof value === 'boolean'
  const amount = Array.isArray(value) ? value.length : numberOr(value, Number.NaN)
  return type === 'range' && numberOr(min, Number.NaN) <= amount && amount <= numberOr(max, Number.NaN)
}

function toModel(id: string, name: string, abilities: Abilities = {}): MediaModelInfo {
  const none = { resolutions: [], aspectRatios: [], durations: [], audio: false, frameImages: [], referenceKinds: [], maxReferences: 0 }
  return { id, name, ...none, ...abilities }
}

function readAbilities(row: JsonRecord, id: string, protocol: MediaProtocol, capability: MediaCapability): Abilities | undefined {
  if (protocol === 'openrouter') return capability === 'image' ? openRouterImageAbilities(row) : openRouterVideoAbilities(row, id)
  if (capability === 'video') return protocol === 'aipai' ? aipaiVideoAbilities(id) : undefined
  const isNanoBanana = isNanoBananaImageModel(id)
  if (!isNanoBanana && !/gpt-image/i.test(id)) return undefined
  const maxReferences = isNanoBanana && protocol === 'aipai' ? 10 : 9
  return { resolutions: ['1K', '2K', '4K'], aspectRatios: [...VIDEO_ASPECT_RATIO_IDS], referenceKinds: ['image'], maxReferences }
}

function openRouterImageAbilities(row: JsonRecord): Abilities {
  const parameter = (name: string) => toRecord(toRecord(row.supported_parameters)[name])
  const maxReferences = numberOr(parameter('input_references').max, 0)
  return {
    resolutions: toTexts(parameter('resolution').values),
    aspectRatios: toTexts(parameter('aspect_ratio').values),
    referenceKinds: maxReferences > 0 ? ['image'] : [],
    maxReferences,
  }
}

function openRouterVideoAbilities(row: JsonRecord, id: string): Abilities | undefined {
  const durations = toList(row.supported_durations)
    .map((seconds) => numberOr(seconds, 0))
    .filter((seconds) => Number.isInteger(seconds) && seconds > 0)
  const resolutions = toTexts(row.supported_resolutions)
  if (durations.length === 0 || resolutions.length === 0) return undefined
  // The catalogue says nothing of references, and the other models ignore them.
  const isSeedance = /^bytedance\/seedance-2\.[05](?:-fast|-mini)?$/.test(id)
  return {
    resolutions,
    durations,
    aspectRatios: toTexts(row.supported_aspect_ratios),
    audio: row.generate_audio === true,
    frameImages: toTexts(row.supported_frame_images),
    ...seedanceReferences(id, id === 'bytedance/seedance-2.5'),
    ...(!isSeedance && { referenceKinds: [], maxReferences: 0 }),
  }
}

function aipaiVideoAbilities(id: string): Abilities | undefined {
  if (!/^doubao-seedance-2-[05](?:-fast|-mini)?-\d+$/.test(id)) return undefined
  const is25 = id.includes('-2-5-')
  return { ...seedanceFormats(is25 ? 30 : MAX_VIDEO_DURATION_SECONDS, id), ...seedanceReferences(id, is25) }
}

function kieVideoAbilities(id: string): Abilities {
  const references = { frameImages: ['first_frame', 'last_frame'], referenceKinds: [...REFERENCE_MEDIA_KINDS], maxReferences: 12 }
  return { ...seedanceFormats(MAX_VIDEO_DURATION_SECONDS, id), ...references }
}

function seedanceFormats(maxSeconds: number, id: string): Abilities {
  const durations = Array.from({ length: maxSeconds - MIN_VIDEO_DURATION_SECONDS + 1 }, (_, index) => MIN_VIDEO_DURATION_SECONDS + index)
  return { resolutions: [...videoResolutionsOf(id)], aspectRatios: [...VIDEO_ASPECT_RATIO_IDS], durations, audio: true }
}

function seedanceReferences(id: string, is25: boolean): Abilities {
  return {
    referenceKinds: id.includes('mini') ? ['image'] : [...REFERENCE_MEDIA_KINDS],
    maxReferences: is25 ? 50 : 12,
    referenceLimits: is25 ? { image: 30, video: 10, audio: 10 } : { image: 9, video: 3, audio: 3 },
  }
}
