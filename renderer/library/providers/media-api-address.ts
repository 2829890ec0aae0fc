/** Services that speak the "aipai" protocol, by host name and joined by commas: a setting of the build. */
const AIPAI_HOSTS: readonly string[] = String(import.meta.env.VITE_AIPAI_HOSTS ?? '')
  .split(',')
  .map((host) => host.trim().toLowerCase())
  .filter((host) => host !== '')

/** The address that all paths of a media service are relative to. Throws for a text that is no address. */
export function resolveMediaApiBaseUrl(baseUrl: string, aipaiHosts = AIPAI_HOSTS): URL {
  const url = new URL(`${baseUrl.trim().replace(/\/+$/, '')}/`)
  if (aipaiHosts.includes(url.hostname) && url.pathname === '/') url.pathname = '/v1/'
  return url
}

/** Where a media service lists its models. Without its first slash it is relative to the service's base address. */
export function mediaModelCatalogPath(mediaProtocol: string, capability: string): string {
  if (mediaProtocol !== 'openrouter') return '/models'
  return capability === 'image' ? '/images/models' : '/videos/models'
}
