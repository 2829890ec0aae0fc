/** The interface's own address. It stays the same over restarts, and with it everything that the page has stored. */
export const INTERFACE_ORIGIN = 'http://tovan.localhost'

/**
 * Stored media has addresses such as `tovan://blob/sha256:...`, which images can show. Under this path of the
 * interface's origin the same media can also be read and played: `/tovan-asset/blob/sha256:...`. The page's `assetBytesUrl`
 * does the same.
 */
export const ASSET_PATH = '/tovan-asset/'

const ASSET_SCHEMES = /^tovan(-asset)?:\/\//

/** The interface's scripts, styles and fonts. Their names tell what is in them, so one that has been read never changes. */
export const CODE_PATH = '/assets/'

export const OWN_PATTERNS = [`${INTERFACE_ORIGIN}/*`, 'tovan://*', 'tovan-asset://*']

/** Where one of the program's own addresses lies under the interface's origin. Undefined for all others. */
export function ownPath(url: string): string | undefined {
  if (url.startsWith(`${INTERFACE_ORIGIN}/`)) return url.slice(INTERFACE_ORIGIN.length)
  return ASSET_SCHEMES.test(url) ? url.replace(ASSET_SCHEMES, ASSET_PATH) : undefined
}

/** The address that the page used or could have used. */
export function ownUrl(path: string): string {
  return path.startsWith(ASSET_PATH) ? `tovan://${path.slice(ASSET_PATH.length)}` : INTERFACE_ORIGIN + path
}
