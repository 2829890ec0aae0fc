import { join } from 'node:path'
import {
  assertProviderSupportsCapability,
  type ByokCapability,
  type FixedImageProviderId,
  type LocalByokProviderId,
  type MediaCapability,
  type MediaProviderId,
  type ProviderRouting,
  setProviderRoute,
  type TextProviderId,
} from '#schema/generation/own-key-providers'
import type {
  ImageProviderConfig,
  MediaProviderConfig,
  PlatformReferenceUploadConfig,
  TextProviderConfig,
  VideoProviderConfig,
  VolcengineProviderConfig,
} from '#schema/generation/provider-configs'
import type {
  MediaModelListInput,
  ProviderInput,
  ProviderModelsUpdate,
  ProviderSummary,
  TextModelListInput,
} from '#schema/generation/provider-settings'
import { cloudAddressSetting } from '../platform/build-settings'
import { type AssetLibraryConfig, AssetLibrarySettings } from './asset-library-settings'
import { ADOPTED_PROVIDERS, adoptEnvProvider } from './environment-adoption'
import type { Environment } from './environment-providers'
import { KeyFile } from './key-file'
import { MediaTaskStore } from './media-task-store'
import { ProviderChecks, type ProviderClients } from './provider-checks'
import { type KeySources, requireProvider } from './provider-lookup'
import { OrderedVideos } from './ordered-videos'
import { logByokWarning } from './provider-messages'
import { removeProvider } from './provider-removal'
import { saveProvider, saveProviderModels } from './provider-saves'
import { summarizeProvider } from './provider-summaries'
import { normalizeHttpUrl } from './provider-values'
import { type SecureStorage, StoredSecrets } from './stored-secrets'

const FILE_NAME = 'byok-providers.json'

export interface ByokKeyStoreDeps {
  userDataFolder: string
  secureStrings: SecureStorage
  env: Environment
  clients: ProviderClients
  /** Fetches the document of an earlier installation when there is none yet. */
  migrateLegacyFileIfMissing?(path: string, name: string): void
}

/** The user's own provider keys, and who serves what. Nothing is cached: a change counts for the next generation. */
export class ByokKeyStore {
  readonly filePath: string
  readonly mediaTasks: MediaTaskStore
  readonly orderedVideos: OrderedVideos
  readonly assetLibrary: AssetLibrarySettings
  readonly secrets: StoredSecrets
  readonly #env: Environment
  readonly #file: KeyFile
  readonly #checks: ProviderChecks

  constructor(deps: ByokKeyStoreDeps) {
    this.filePath = join(deps.userDataFolder, FILE_NAME)
    deps.migrateLegacyFileIfMissing?.(this.filePath, FILE_NAME)
    this.mediaTasks = new MediaTaskStore(`${this.filePath}.media-tasks`, deps.secureStrings)
    this.orderedVideos = new OrderedVideos(`${this.filePath}.ordered-videos`, deps.secureStrings, (provider, work) =>
      this.#change(async (sources) => {
        if ((await summarizeProvider(sources, provider)).configured) await work()
      }),
    )
    this.secrets = new StoredSecrets(deps.secureStrings)
    this.#env = deps.env
    this.#file = new KeyFile(this.filePath)
    this.#checks = new ProviderChecks(this, deps.clients)
    this.assetLibrary = new AssetLibrarySettings(this.#file, { secrets: this.secrets, env: deps.env })
  }

  async getProviderSummary(provider: LocalByokProviderId, capability?: ByokCapability): Promise<ProviderSummary> {
    return summarizeProvider(await this.#read(), provider, capability)
  }

  async setProvider(input: ProviderInput): Promise<ProviderSummary> {
    await this.#change((sources) => saveProvider(sources, input))
    return this.getProviderSummary(input.provider, input.capability ?? (input.provider === 'openrouter' ? 'text' : undefined))
  }

  async updateProviderModels(update: ProviderModelsUpdate): Promise<ProviderSummary> {
    return this.getProviderSummary(update.provider, await this.#change((sources) => saveProviderModels(sources, update)))
  }

  async clearProvider(provider: LocalByokProviderId, capability?: ByokCapability): Promise<ProviderSummary> {
    await this.#file.change((document) => removeProvider(document, this, provider, capability))
    return this.getProviderSummary(provider, capability ?? (provider === 'openrouter' ? 'text' : undefined))
  }

  async getRouting(): Promise<ProviderRouting> {
    return (await this.#file.readStore()).routing
  }

  async setRoute(capability: ByokCapability, provider: LocalByokProviderId): Promise<ProviderRouting> {
    assertProviderSupportsCapability(provider, capability)
    return this.#change(async (sources) => {
      const { configured } = await summarizeProvider(sources, provider, capability)
      if (!configured) throw new Error(`${provider} must be configured before it can be enabled for ${capability}.`)
      sources.document.routing = setProviderRoute(sources.document.routing, capability, provider)
      return sources.document.routing
    })
  }

  testProvider(provider: LocalByokProviderId, capability?: ByokCapability) {
    return this.#checks.testProvider(provider, capability)
  }

  listTextModels(input: TextModelListInput) {
    return this.#checks.listTextModels(input)
  }

  listMediaModels(input: MediaModelListInput) {
    return this.#checks.listMediaModels(input)
  }

  /** Saves the keys of the environment for providers whose stored key is missing or can't be read. */
  async adoptEnvProvidersForUnusableSecrets(): Promise<void> {
    let adopted = 0
    for (const provider of ADOPTED_PROVIDERS) {
      try {
        if (await this.#change((sources) => adoptEnvProvider(sources, provider))) adopted++
      } catch (failure) {
        logByokWarning('env-provider-adoption-failed', failure)
      }
    }
    if (adopted > 0) console.info(`[TovanStudio][byok] adopted ${adopted} provider key(s) from environment into secure storage`)
  }

  /** Without a provider, that which serves text. */
  async getTextProviderConfig(chosen?: TextProviderId): Promise<TextProviderConfig> {
    const sources = await this.#read()
    const provider = chosen ?? sources.document.routing.text
    const found = await requireProvider(sources, provider)
    const { apiKey, baseUrl, apiMode = 'openai-compatible', textModel, maxOutputTokens, contextWindow } = found
    return { provider, apiKey, baseUrl, apiMode, textModel, maxOutputTokens, ...(contextWindow && { contextWindow }) }
  }

  /** Without a provider, that which serves the capability. */
  async getMediaProviderConfig(capability: MediaCapability, chosen?: MediaProviderId): Promise<MediaProviderConfig> {
    const sources = await this.#read()
    const mediaProvider = chosen ?? sources.document.routing[capability]
    if (mediaProvider !== 'kie' && mediaProvider !== 'openrouter') throw new Error('Selected provider does not use the media protocol.')
    const found = await requireProvider(sources, mediaProvider, capability)
    const { videoApiKey, videoBaseUrl, imageApiMode, mediaProtocol } = found
    const protocol = mediaProvider === 'kie' ? { imageApiMode, mediaProtocol } : { mediaProtocol: mediaProvider }
    return { mediaProvider, ...protocol, ...imageConfig(found), ...videoConfig(found), videoApiKey, videoBaseUrl }
  }

  getKieProviderConfig(capability: MediaCapability = 'image'): Promise<MediaProviderConfig> {
    return this.getMediaProviderConfig(capability, 'kie')
  }

  async getImageProviderConfig(provider: FixedImageProviderId): Promise<ImageProviderConfig> {
    return imageConfig(await requireProvider(await this.#read(), provider))
  }

  async getRunwayProviderConfig(): Promise<VideoProviderConfig> {
    return videoConfig(await requireProvider(await this.#read(), 'runway'))
  }

  async getVolcengineProviderConfig(): Promise<VolcengineProviderConfig> {
    const found = await requireProvider(await this.#read(), 'volcengine')
    return { profileId: found.profileId ?? '', ...videoConfig(found) }
  }

  getVolcengineAssetLibraryConfig(): Promise<AssetLibraryConfig> {
    return this.assetLibrary.getConfig()
  }

  /** Never fails: a run may not need the cloud service at all. */
  async getPlatformReferenceUploadConfig(): Promise<PlatformReferenceUploadConfig> {
    const address = cloudAddressSetting(this.#env)
    try {
      return { authToken: null, baseUrl: address ? normalizeHttpUrl(address, '', 'Platform API URL') : null }
    } catch (failure) {
      logByokWarning('platform-address-unusable', failure)
      return { authToken: null, baseUrl: null }
    }
  }

  async #read(): Promise<KeySources> {
    return { document: await this.#file.readStore(), secrets: this.secrets, env: this.#env }
  }

  #change<Result>(edit: (sources: KeySources) => Promise<Result>): Promise<Result> {
    return this.#file.change((document) => edit({ document, secrets: this.secrets, env: this.#env }))
  }
}

function imageConfig({ apiKey, baseUrl, imageModel, imageResolution }: ImageProviderConfig): ImageProviderConfig {
  return { apiKey, baseUrl, imageModel, imageResolution }
}

function videoConfig({ apiKey, baseUrl, videoModel, videoResolution }: VideoProviderConfig): VideoProviderConfig {
  return { apiKey, baseUrl, videoModel, videoResolution }
}
