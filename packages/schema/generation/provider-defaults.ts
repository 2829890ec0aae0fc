import type { MediaProtocol } from './own-key-providers'
import { DEFAULT_KIE_VIDEO_MODEL, DEFAULT_VOLCENGINE_VIDEO_MODEL } from './video-models'

/** What a provider is called with where the user has chosen nothing. The addresses are those of the providers' documentation. */
export const PROVIDER_DEFAULTS = {
  gemini: {
    baseUrl: 'https://generativelanguage.googleapis.com/v1beta',
    apiMode: 'native',
    textModel: 'gemini-3.8-flash',
    maxOutputTokens: 65_536,
  },
  openrouter: { baseUrl: 'https://openrouter.ai/api/v1', textModel: 'google/gemini-3.8-flash', maxOutputTokens: 65_536 },
  openai: {
    baseUrl: 'https://api.openai.com/v1',
    imageModel: 'gpt-image-2',
    imageResolution: '1K',
    textModel: 'gpt-5.6-terra',
    maxOutputTokens: 60_000,
  },
  seedream: { baseUrl: 'https://ark.cn-beijing.volces.com/api/v3', imageModel: 'doubao-seedream-5-0-260128', imageResolution: '2K' },
  runway: { baseUrl: 'https://api.dev.runwayml.com', videoModel: 'seedance2_fast', videoResolution: '720p' },
  volcengine: {
    baseUrl: 'https://ark.cn-beijing.volces.com/api/v3',
    videoModel: DEFAULT_VOLCENGINE_VIDEO_MODEL,
    videoResolution: '720p',
  },
  custom: { baseUrl: '', textModel: '', maxOutputTokens: 32_768 },
  kie: {
    baseUrl: 'https://api.kie.ai',
    imageModel: 'gpt-image-2-text-to-image',
    imageResolution: '1K',
    videoModel: DEFAULT_KIE_VIDEO_MODEL,
    videoResolution: '720p',
  },
} as const

/** The hosts of "aipai" services are not published: their users enter the address. */
export const MEDIA_PROTOCOL_BASE_URLS: Record<MediaProtocol, string> = {
  kie: PROVIDER_DEFAULTS.kie.baseUrl,
  'openai-compatible': PROVIDER_DEFAULTS.openai.baseUrl,
  openrouter: PROVIDER_DEFAULTS.openrouter.baseUrl,
  aipai: '',
}

export const VOLCENGINE_ASSET_DEFAULTS = {
  apiBaseUrl: 'https://open.volcengineapi.com',
  region: 'cn-beijing',
  service: 'ark',
  apiVersion: '2024-01-01',
  projectName: 'default',
} as const

export const RUNWAY_API_VERSION = '2024-11-06'
