/**
 * The address under which code can read the bytes of stored media, with `fetch`, in a worker or on a canvas. Elements show
 * media under its own `tovan://` address, which scripts can't read; the main process answers the same under this path.
 * Other addresses stay as they are.
 */
export function assetBytesUrl(url: string): string {
  return url.replace(/^tovan(-asset)?:\/\//, `${location.origin}/tovan-asset/`)
}
