/**
 * The address under which code can read the bytes of stored media, with `fetch`, in a worker or on a canvas, and under which
 * video and audio elements must play it: under its own `tovan://` address, good for images only, the browser fails on the
 * second range that it asks for. Other addresses stay as they are.
 */
export function assetBytesUrl(url: string): string {
  return url.replace(/^tovan(-asset)?:\/\//, `${location.origin}/tovan-asset/`)
}
