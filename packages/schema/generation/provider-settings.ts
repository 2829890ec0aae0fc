import type {
  ByokCapability,
  ImageApiMode,
  LocalByokProviderId,
  MediaCapability,
  MediaProtocol,
  MediaProviderId,
  TextApiMode,
  TextProviderId,
} from './own-key-providers'

export interface ProviderSource {
  /** "manual": saved in the key store. "env": read from the environment. */
  kind: 'manual' | 'env'
  /** The name of the environment file. */
  fileName?: string
}

/** All that the interface learns about a provider. It never holds a key. Settings that the provider doesn't have are empty. */
export interface ProviderSummary {
  provider: LocalByokProviderId
  capabilities: ByokCapability[]
  /** There is a key that can be used. */
  configured: boolean
  /** Only for "kie" and "openrouter" as a whole. */
  configuredCapabilities?: ByokCapability[]
  safeStorageAvailable: boolean
  baseUrl: string
  imageModel: string
  imageResolution: string
  videoModel: string
  videoResolution: string
  textModel: string
  maxOutputTokens: number
  /** Tokens that the text model holds, question and answer together, where the user has told it. */
  contextWindow?: number
  apiMode?: TextApiMode
  updatedAt: string | null
  source: ProviderSource | null
  /** Names the Volcengine Ark key. */
  profileId?: string
  imageApiMode?: ImageApiMode
  mediaProtocol?: MediaProtocol
  videoMediaProtocol?: MediaProtocol
  /** Why the stored key can't be used. */
  configurationError?: string
}

export const PROVIDER_MODEL_FIELDS = ['textModel', 'imageModel', 'videoModel', 'imageResolution', 'videoResolution'] as const

export type ProviderModelsUpdate = { provider: LocalByokProviderId } & Partial<Record<(typeof PROVIDER_MODEL_FIELDS)[number], string>>

/** Blank texts count as absent. */
export interface ProviderInput extends ProviderModelsUpdate {
  /** "kie" and "openrouter" have a configuration for each capability. */
  capability?: ByokCapability
  /** Blank keeps the present key, as long as the service stays the same. */
  apiKey: string
  baseUrl?: string
  maxOutputTokens?: number
  contextWindow?: number
  apiMode?: TextApiMode
  imageApiMode?: ImageApiMode
  mediaProtocol?: MediaProtocol
}

export interface ProviderTestResult {
  provider: LocalByokProviderId
  ok: boolean
  /** The balance, where the provider tells it. */
  credits: number | null
  checkedAt: string
  /** Why it failed. */
  message?: string
}

/** What is left out is taken from the saved configuration. */
export interface TextModelListInput {
  provider: TextProviderId
  baseUrl?: string
  apiKey?: string
}

export interface MediaModelListInput {
  capability: MediaCapability
  /** Without one, the provider that serves the capability. */
  provider?: MediaProviderId
  protocol?: MediaProtocol
  baseUrl?: string
  apiKey?: string
  /** Also the models whose limits are unknown. */
  includeUnverified?: boolean
}

export type MediaReferenceKind = 'image' | 'video' | 'audio'

/** One model in the catalogue of a media service. */
export interface MediaModelInfo {
  id: string
  name: string
  resolutions: string[]
  aspectRatios: string[]
  /** Whole seconds. */
  durations: number[]
  /** It can make sound. */
  audio: boolean
  /** "first_frame", "last_frame". */
  frameImages: string[]
  referenceKinds: MediaReferenceKind[]
  maxReferences: number
  referenceLimits?: Record<MediaReferenceKind, number>
}
