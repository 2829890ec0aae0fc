/** The interface's own address. It stays the same over restarts, and with it everything that the page has stored. */
export const INTERFACE_ORIGIN = 'http://tovan.localhost'

/**
 * Stored media has addresses such as `tovan://blob/sha256:...`, which images can show. Under this path of the
 * interface's origin the same media can also be read and played: `/tovan-asset/blob/sha256:...`. The page's `assetBytesUrl`
 * does the same.
 */
export const ASSET_PATH = '/tovan-asset/'

/** What the interface asks of the cloud service goes through these paths of its own origin. */
export const CLOUD_PATH = '/cloud/'

const ASSET_SCHEMES = /^tovan(-asset)?:\/\//

/** The interface's scripts, styles and fonts. Their names tell what is in them, so one that has been read never changes. */
export const CODE_PATH = '/assets/'

/** Only for what a service answers does a window need its key: without the detour, the browser takes code straight from its cache. */
export const KEYED_PATTERNS = ['tovan://*', 'tovan-asset://*', ...[ASSET_PATH, CLOUD_PATH].map((path) => `${INTERFACE_ORIGIN}${path}*`)]

/** Where one of the program's own addresses lies under the interface's origin. Undefined for all others. */
export function ownPath(url: string): string | undefined {
  if (url.startsWith(`${INTERFACE_ORIGIN}/`)) return url.slice(INTERFACE_ORIGIN.length)
  return ASSET_SCHEMES.test(url) ? url.replace(ASSET_SCHEMES, ASSET_PATH) : undefined
}

/** The address that the page used or could have used. */
export function ownUrl(path: string): string {
  return path.startsWith(ASSET_PATH) ? `tovan://${path.slice(ASSET_PATH.length)}` : INTERFACE_ORIGIN + path
}
