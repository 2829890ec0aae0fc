import { type MediaProtocol, OWN_KEY_PROVIDERS } from './own-key-providers'

/** The hosts of "aipai" services are not published: their users enter the address. */
export const MEDIA_PROTOCOL_BASE_URLS: Record<MediaProtocol, string> = {
  kie: OWN_KEY_PROVIDERS.kie.defaults.baseUrl,
  'openai-compatible': OWN_KEY_PROVIDERS.openai.defaults.baseUrl,
  openrouter: OWN_KEY_PROVIDERS.openrouter.defaults.baseUrl,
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
