import { type MediaCapability, type MediaProtocol, OWN_KEY_PROVIDERS } from './own-key-providers'

declare const URL: new (address: string) => { href: string; origin: string }

/** The address that all paths of a media service are relative to; it ends in "/". Throws for a text that is no address. */
export function resolveMediaApiBaseUrl(baseUrl: string): string {
  return new URL(`${withoutTrailingSlashes(baseUrl)}/`).href
}

/** Where a media service lists its models. Without its first slash it is relative to the service's base address. */
export function mediaModelCatalogPath(mediaProtocol: MediaProtocol, capability: MediaCapability): string {
  if (mediaProtocol !== 'openrouter') return '/models'
  return capability === 'image' ? '/images/models' : '/videos/models'
}

export function isSameBaseUrl(one: string, other: string): boolean {
  return withoutTrailingSlashes(one) === withoutTrailingSlashes(other)
}

/** A key that was saved for one address may go to another only where this holds. False for a text that is no address. */
export function isSameOrigin(one: string, other: string): boolean {
  try {
    return new URL(one.trim()).origin === new URL(other.trim()).origin
  } catch {
    return false
  }
}

export function isOfficialOpenRouterUrl(baseUrl: string): boolean {
  return isSameBaseUrl(baseUrl.toLowerCase(), OWN_KEY_PROVIDERS.openrouter.defaults.baseUrl)
}

export function isOfficialKieUrl(baseUrl: string): boolean {
  return isSameOrigin(baseUrl, OWN_KEY_PROVIDERS.kie.defaults.baseUrl)
}

function withoutTrailingSlashes(address: string): string {
  return address.trim().replace(/\/+$/, '')
}
