import { isSameBaseUrl, isSameOrigin } from '#schema/generation/media-api-address'
import {
  assertProviderSupportsCapability,
  type ByokCapability,
  type FixedImageProviderId,
  type FixedVideoProviderId,
  type LocalByokProviderId,
  type MediaCapability,
  type MediaProtocol,
  mediaProtocolOf,
  type MediaProviderId,
  ROUTABLE_PROVIDERS,
} from '#schema/generation/own-key-providers'
import type { TextProviderConfig } from '#schema/generation/provider-configs'
import { MEDIA_PROTOCOL_BASE_URLS } from '#schema/generation/provider-defaults'
import type { MediaModelInfo, MediaModelListInput, ProviderTestResult, TextModelListInput } from '#schema/generation/provider-settings'
import { isOneOf, readString, toRecord } from '#schema/record-reading'
import type { ByokKeyStore } from './byok-key-store'
import { isMediaCapability } from './key-document'
import { parseJsonOrNothing, readErrorMessage } from './provider-messages'
import {
  fetchGeminiSmoke,
  fetchImageModel,
  fetchKieCredits,
  fetchListedModel,
  fetchRunwayOrganization,
  fetchTextSmoke,
  fetchVolcengineTasks,
  PROBE_OUTPUT_TOKENS,
} from './provider-probes'
import { getFromProvider } from './provider-request'
import { TEXT_ADDRESS_LABEL } from './provider-saves'
import { cleanString, normalizeHttpUrl } from './provider-values'

/** How providers are spoken to. It is handed in, since those who know it need the keys in turn. */
export interface ProviderClients {
  fetch: typeof fetch
  textTokenLimitParam(config: TextProviderConfig, tokens: number): object
  listMediaModels(
    service: { baseUrl: string; apiKey: string },
    protocol: MediaProtocol,
    capability: MediaCapability,
    includeUnverified: boolean,
  ): Promise<MediaModelInfo[]>
}

/** What the settings ask a provider before the user relies on it. Nothing is written. */
export class ProviderChecks {
  readonly #keys: ByokKeyStore
  readonly #clients: ProviderClients

  constructor(keys: ByokKeyStore, clients: ProviderClients) {
    this.#keys = keys
    this.#clients = clients
  }

  async testProvider(provider: LocalByokProviderId, capability?: ByokCapability): Promise<ProviderTestResult> {
    const checkedAt = new Date().toISOString()
    try {
      if (capability) assertProviderSupportsCapability(provider, capability)
      return { provider, ok: true, credits: await this.#probe(provider, capability), checkedAt }
    } catch (failure) {
      return { provider, ok: false, credits: null, checkedAt, message: readErrorMessage(failure) }
    }
  }

  async listTextModels(input: TextModelListInput): Promise<string[]> {
    const typedKey = cleanString(input.apiKey)
    const saved = typedKey && cleanString(input.baseUrl) ? undefined : await this.#keys.getTextProviderConfig(input.provider)
    const baseUrl = normalizeHttpUrl(input.baseUrl, saved?.baseUrl ?? '', TEXT_ADDRESS_LABEL)
    const apiKey = typedKey ?? (saved && isSameOrigin(saved.baseUrl, baseUrl) ? saved.apiKey : undefined)
    if (!apiKey) throw new Error('Text provider API key is required.')
    const { data } = toRecord(parseJsonOrNothing(await getFromProvider(this.#clients.fetch, { baseUrl, apiKey }, '/models', 'Models')))
    if (!Array.isArray(data)) throw new Error('Provider did not return an OpenAI-compatible model list.')
    return [...new Set(data.flatMap((model) => readString(model, 'id') ?? []))].sort()
  }

  async listMediaModels(input: MediaModelListInput): Promise<MediaModelInfo[]> {
    const saved = await this.#keys.getMediaProviderConfig(input.capability, input.provider).catch(() => undefined)
    const protocol = input.protocol ?? mediaProtocolOf(saved)
    const baseUrl = normalizeHttpUrl(input.baseUrl, saved?.baseUrl ?? MEDIA_PROTOCOL_BASE_URLS[protocol])
    const isSavedService = saved && isSameBaseUrl(saved.baseUrl, baseUrl) && protocol === mediaProtocolOf(saved)
    const apiKey = cleanString(input.apiKey) ?? (isSavedService ? saved.apiKey : '')
    if (!apiKey && protocol !== 'kie') throw new Error('API key is required to load media models.')
    return this.#clients.listMediaModels({ baseUrl, apiKey }, protocol, input.capability, input.includeUnverified ?? false)
  }

  async #probe(provider: LocalByokProviderId, capability?: ByokCapability): Promise<number | null> {
    const [keys, send] = [this.#keys, this.#clients.fetch]
    if (provider === 'kie' || (provider === 'openrouter' && isMediaCapability(capability))) {
      return this.#probeMedia(provider, capability === 'video' ? capability : 'image')
    }
    if (!isOneOf(ROUTABLE_PROVIDERS.text, provider) || (provider === 'openai' && capability !== 'text')) {
      const probes: Record<FixedImageProviderId | FixedVideoProviderId, () => Promise<number | null>> = {
        openai: async () => fetchImageModel(send, await keys.getImageProviderConfig('openai'), 'OpenAI model'),
        seedream: async () => fetchListedModel(send, await keys.getImageProviderConfig('seedream'), 'Seedream image model'),
        runway: async () => fetchRunwayOrganization(send, await keys.getRunwayProviderConfig()),
        volcengine: async () => fetchVolcengineTasks(send, await keys.getVolcengineProviderConfig()),
      }
      return probes[provider]()
    }
    const config = await keys.getTextProviderConfig(provider)
    return config.apiMode === 'native'
      ? fetchGeminiSmoke(send, config)
      : fetchTextSmoke(send, config, this.#clients.textTokenLimitParam(config, PROBE_OUTPUT_TOKENS))
  }

  async #probeMedia(provider: MediaProviderId, capability: MediaCapability): Promise<number | null> {
    const config = await this.#keys.getMediaProviderConfig(capability, provider)
    const protocol = mediaProtocolOf(config)
    if (protocol === 'openai-compatible' && capability === 'image') return fetchImageModel(this.#clients.fetch, config, 'OpenAI model')
    if (protocol !== 'openrouter' && protocol !== 'aipai') return fetchKieCredits(this.#clients.fetch, config)
    const models = await this.#clients.listMediaModels(config, protocol, capability, true)
    if (!models.some(({ id }) => id === config[`${capability}Model`]))
      throw new Error('Selected model is not available on this media endpoint.')
    return null
  }
}
