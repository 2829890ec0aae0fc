import type { ImageApiMode, MediaProtocol, MediaProviderId, TextApiMode, TextProviderId } from './own-key-providers'

/** What one run calls its provider with. The keys are in the clear: never log, store or send these to the interface. */

export interface ImageProviderConfig {
  apiKey: string
  baseUrl: string
  imageModel: string
  imageResolution: string
}

export interface VideoProviderConfig {
  apiKey: string
  baseUrl: string
  videoModel: string
  videoResolution: string
}

export interface VolcengineProviderConfig extends VideoProviderConfig {
  profileId: string
}

export interface MediaProviderConfig extends ImageProviderConfig, VideoProviderConfig {
  mediaProvider: MediaProviderId
  imageApiMode?: ImageApiMode
  /** Absent for a configuration from the environment, which speaks "kie". */
  mediaProtocol?: MediaProtocol
  videoApiKey: string
  videoBaseUrl: string
}

export interface TextProviderConfig {
  provider: TextProviderId
  apiKey: string
  baseUrl: string
  apiMode: TextApiMode
  textModel: string
  maxOutputTokens: number
  contextWindow?: number
}

export interface PlatformReferenceUploadConfig {
  /** Uploads for runs with own keys name no account. */
  authToken: null
  /** Null when the build has no usable address of the cloud service. */
  baseUrl: string | null
}
