import { isOneOf } from '../record-reading'

export const BYOK_CAPABILITIES = ['text', 'image', 'video'] as const
export type ByokCapability = (typeof BYOK_CAPABILITIES)[number]
export type MediaCapability = Exclude<ByokCapability, 'text'>

/** "kie" is one media endpoint of the user's choice for each capability; it need not be Kie's own. */
export const LOCAL_BYOK_PROVIDER_IDS = ['gemini', 'openrouter', 'openai', 'seedream', 'runway', 'volcengine', 'custom', 'kie'] as const
export type LocalByokProviderId = (typeof LOCAL_BYOK_PROVIDER_IDS)[number]

export const MEDIA_PROTOCOLS = ['kie', 'openai-compatible', 'openrouter', 'aipai'] as const
/** Decides which adapter serves a run. "openai-compatible" makes images only. */
export type MediaProtocol = (typeof MEDIA_PROTOCOLS)[number]

export const IMAGE_API_MODES = ['kie', 'openai-compatible'] as const
export type ImageApiMode = (typeof IMAGE_API_MODES)[number]

export const TEXT_API_MODES = ['native', 'openai-compatible'] as const
export type TextApiMode = (typeof TEXT_API_MODES)[number]

/** Who can serve what. */
export const ROUTABLE_PROVIDERS = {
  text: ['gemini', 'openrouter', 'openai', 'custom'],
  image: ['openrouter', 'openai', 'seedream', 'kie'],
  video: ['openrouter', 'runway', 'volcengine', 'kie'],
} as const satisfies Record<ByokCapability, readonly LocalByokProviderId[]>

/** Who serves what. */
export type ProviderRouting = { [Capability in ByokCapability]: (typeof ROUTABLE_PROVIDERS)[Capability][number] }
export type TextProviderId = ProviderRouting['text']

/** The providers that are reached by a media protocol, with a configuration of their own for images and for videos. */
export const MEDIA_PROVIDER_IDS = ['kie', 'openrouter'] as const
export type MediaProviderId = (typeof MEDIA_PROVIDER_IDS)[number]

export const defaultProviderRouting: Readonly<ProviderRouting> = { text: 'gemini', image: 'kie', video: 'kie' }

export function isLocalByokProviderId(value: unknown): value is LocalByokProviderId {
  return isOneOf(LOCAL_BYOK_PROVIDER_IDS, value)
}

export function isMediaProtocol(value: unknown): value is MediaProtocol {
  return isOneOf(MEDIA_PROTOCOLS, value)
}

export function capabilitiesOf(provider: LocalByokProviderId): ByokCapability[] {
  return BYOK_CAPABILITIES.filter((capability) => isOneOf(ROUTABLE_PROVIDERS[capability], provider))
}

export function assertProviderSupportsCapability(provider: LocalByokProviderId, capability: ByokCapability): void {
  if (!capabilitiesOf(provider).includes(capability)) throw new Error(`${provider} does not support ${capability}.`)
}

export function setProviderRoute(routing: ProviderRouting, capability: ByokCapability, provider: LocalByokProviderId): ProviderRouting {
  if (!capabilitiesOf(provider).includes(capability)) throw new Error(`${provider} cannot be enabled for ${capability}.`)
  return { ...routing, [capability]: provider }
}

/** Older records name only their image mode, and one from the environment names neither. */
export function mediaProtocolOf(settings: { mediaProtocol?: MediaProtocol; imageApiMode?: ImageApiMode } | undefined): MediaProtocol {
  return settings?.mediaProtocol ?? settings?.imageApiMode ?? 'kie'
}
