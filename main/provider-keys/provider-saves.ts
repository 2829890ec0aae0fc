import { isSameBaseUrl, isSameOrigin } from '#schema/generation/media-api-address'
import { type LocalByokProviderId, type MediaCapability, mediaProtocolOf, OWN_KEY_PROVIDERS } from '#schema/generation/own-key-providers'
import { MEDIA_PROTOCOL_BASE_URLS } from '#schema/generation/provider-defaults'
import { PROVIDER_MODEL_FIELDS, type ProviderInput, type ProviderModelsUpdate } from '#schema/generation/provider-settings'
import { KIE_VIDEO_MODELS } from '#schema/generation/video-models'
import { isOneOf } from '#schema/record-reading'
import {
  enableProvider,
  isMediaCapability,
  isProviderDisabled,
  kieProviderForCapability,
  MEDIA_SLOTS,
  type ProviderSettings,
  type StoredProvider,
} from './key-document'
import { type KeySources, lookUpProvider, requireProvider } from './provider-lookup'
import { normalizeSettings } from './provider-settings-rules'
import { refuseKieText, summarizeProvider } from './provider-summaries'
import { cleanString, normalizeHttpUrl, providerBaseUrl, volcengineProfileId } from './provider-values'

const NEW_MEDIA_KEY_REQUIRED = 'A new API key is required when changing the media service.'
export const TEXT_ADDRESS_LABEL = 'Text provider base URL'

/** Puts a provider's configuration into the document. A blank key stands for the present one, which goes to no other service. */
export async function saveProvider(sources: KeySources, input: ProviderInput): Promise<void> {
  const { provider, capability } = input
  refuseKieText(provider, capability)
  if (provider === 'openrouter' && isMediaCapability(capability)) return saveOpenRouterMedia(sources, input, capability)
  if (provider === 'kie') return saveKieProvider(sources, input, isMediaCapability(capability) ? capability : undefined)

  const { document, secrets } = sources
  const current = document.providers[provider]
  const settings = settingsToSave(input, current)
  const apiKey = cleanString(input.apiKey) ?? (await keyOfSameOrigin(sources, provider, settings.baseUrl))
  const record = await toRecord(sources, provider, apiKey, settings)
  if (provider === 'volcengine') {
    const isSameKey = apiKey === (await secrets.safelyDecryptStoredSecret(current?.encryptedApiKey))
    record.profileId = isSameKey ? current?.profileId : volcengineProfileId(apiKey)
    record.assetLibrary = current?.assetLibrary
  }
  enableProvider(document, provider)
  document.providers[provider] = record
}

/** Changes models and resolutions only. Returns the capability whose own configuration was changed, where there is one. */
export async function saveProviderModels(sources: KeySources, update: ProviderModelsUpdate): Promise<MediaCapability | undefined> {
  const { provider } = update
  const given: Omit<ProviderModelsUpdate, 'provider'> = {}
  for (const field of PROVIDER_MODEL_FIELDS) if (cleanString(update[field])) given[field] = cleanString(update[field])
  const capability = given.videoModel || given.videoResolution ? 'video' : 'image'

  if (provider === 'openrouter' && (capability === 'video' || given.imageModel || given.imageResolution)) {
    await saveOpenRouterMedia(sources, { ...given, provider, apiKey: '' }, capability)
    return capability
  }
  if (provider === 'kie') {
    const { configured, imageApiMode: _mode, ...present } = await summarizeProvider(sources, provider, capability)
    if (!configured) throw new Error('Other media provider is not configured.')
    await saveKieProvider(sources, { ...present, ...given, apiKey: '' }, capability)
    return capability
  }
  const record = sources.document.providers[provider]
  if (!record) throw new Error(`Provider ${provider} is not configured.`)
  Object.assign(record, normalizeSettings(provider, { ...record, ...given }))
  return undefined
}

function settingsToSave(input: ProviderInput, current: StoredProvider | undefined): ProviderSettings {
  const { provider, maxOutputTokens } = input
  const textModel = cleanString(input.textModel)
  if (provider === 'openai') {
    return normalizeSettings(provider, {
      ...input,
      textModel: textModel ?? current?.textModel,
      maxOutputTokens: maxOutputTokens ?? current?.maxOutputTokens,
    })
  }
  if (provider !== 'custom' && provider !== 'openrouter') return normalizeSettings(provider, input)
  if (provider === 'custom' && !textModel) throw new Error('Text model ID is required.')
  return normalizeSettings(provider, {
    ...input,
    baseUrl: normalizeHttpUrl(input.baseUrl, OWN_KEY_PROVIDERS[provider].defaults.baseUrl, TEXT_ADDRESS_LABEL),
  })
}

async function saveKieProvider(sources: KeySources, input: ProviderInput, capability: MediaCapability | undefined) {
  const { document } = sources
  if (capability === 'video' && input.imageApiMode) throw new Error('Image API mode cannot configure video.')
  const current = capability ? kieProviderForCapability(document, capability) : document.providers.kie
  const protocol = input.mediaProtocol ?? input.imageApiMode ?? mediaProtocolOf(current)
  if (!capability && (protocol === 'openrouter' || protocol === 'aipai'))
    throw new Error('Choose image or video when configuring a media service.')
  if (capability === 'video' && protocol === 'openai-compatible') throw new Error('Unsupported media protocol.')
  const videoModel = cleanString(input.videoModel)
  if (capability === 'video' && protocol === 'kie' && videoModel && !isOneOf(KIE_VIDEO_MODELS, videoModel)) {
    throw new Error('Choose a supported Kie-compatible Seedance video model.')
  }
  const baseUrl = normalizeHttpUrl(input.baseUrl, MEDIA_PROTOCOL_BASE_URLS[protocol])

  let apiKey = cleanString(input.apiKey)
  if (!apiKey) {
    const present = await presentProvider(sources, 'kie', capability)
    if (!isSameBaseUrl(present.baseUrl, baseUrl) || mediaProtocolOf(present) !== protocol) throw new Error(NEW_MEDIA_KEY_REQUIRED)
    apiKey = present.apiKey
  }
  const record = await toRecord(sources, 'kie', apiKey, {
    ...normalizeSettings('kie', { ...input, baseUrl, imageModel: cleanString(input.imageModel) ?? current?.imageModel }),
    imageApiMode: protocol === 'openai-compatible' ? protocol : 'kie',
    mediaProtocol: protocol,
  })
  // The provider was cleared as a whole: the environment must not come back for the other capability.
  if (capability && isProviderDisabled(document, 'kie'))
    document.providers[MEDIA_SLOTS.kie[capability === 'image' ? 'video' : 'image']] ??= null
  enableProvider(document, 'kie')
  document.providers[capability ? MEDIA_SLOTS.kie[capability] : 'kie'] = record
}

async function saveOpenRouterMedia(sources: KeySources, input: ProviderInput, capability: MediaCapability) {
  const slot = MEDIA_SLOTS.openrouter[capability]
  const current = sources.document.providers[slot]
  const baseUrl = providerBaseUrl('openrouter', cleanString(input.baseUrl) ?? current?.baseUrl)
  let apiKey = cleanString(input.apiKey)
  if (!apiKey) {
    if (!current || !isSameBaseUrl(current.baseUrl, baseUrl)) throw new Error(NEW_MEDIA_KEY_REQUIRED)
    apiKey = (await requireProvider(sources, 'openrouter', capability)).apiKey
  }
  const chosen = (field: (typeof PROVIDER_MODEL_FIELDS)[number]) => cleanString(input[field]) ?? current?.[field]
  if (!chosen(`${capability}Model`)) throw new Error('A media model is required.')
  sources.document.providers[slot] = await toRecord(sources, 'kie', apiKey, {
    mediaProtocol: 'openrouter',
    baseUrl,
    imageModel: chosen('imageModel') ?? '',
    videoModel: chosen('videoModel') ?? '',
    imageResolution: chosen('imageResolution') ?? 'auto',
    videoResolution: chosen('videoResolution') ?? 'auto',
  })
}

async function keyOfSameOrigin(sources: KeySources, provider: LocalByokProviderId, baseUrl: string): Promise<string> {
  const present = await presentProvider(sources, provider)
  if (!isSameOrigin(present.baseUrl, baseUrl)) throw new Error('A new API key is required when changing the service address.')
  return present.apiKey
}

async function presentProvider(sources: KeySources, provider: LocalByokProviderId, capability?: MediaCapability) {
  const { usable } = await lookUpProvider(sources, provider, capability)
  if (!usable) throw new Error('API key is required for an unconfigured provider.')
  return usable
}

async function toRecord(
  { secrets }: KeySources,
  provider: LocalByokProviderId,
  apiKey: string,
  settings: ProviderSettings,
): Promise<StoredProvider> {
  await secrets.requireSafeStorage()
  return {
    provider,
    encryptedApiKey: await secrets.encrypt(apiKey),
    ...settings,
    updatedAt: new Date().toISOString(),
    source: { kind: 'manual' },
  }
}
