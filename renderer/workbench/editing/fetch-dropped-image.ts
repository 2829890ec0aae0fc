import { assetBytesUrl } from '../../foundation/asset-bytes'
import { extractClipboardMediaUrl } from '../clipboard/extract-clipboard-media-url'
import type { CanvasDropInput } from './canvas-paste-actions'

/** Where the picture lies that was dragged or copied from a web page. */
export function findDroppedMediaUrl({ html, uriList, downloadUrl }: Pick<CanvasDropInput, 'html' | 'uriList' | 'downloadUrl'>) {
  return extractClipboardMediaUrl(html) ?? firstUriListEntry(uriList) ?? extractDownloadUrl(downloadUrl)
}

/** Lines that begin with "#" are comments. */
const firstUriListEntry = (uriList: string): string | undefined =>
  uriList
    .split('\n')
    .map((line) => line.trim())
    .find((line) => line !== '' && !line.startsWith('#'))

/** It has the form "image/png:name.png:https://...". */
const extractDownloadUrl = (download: string): string | undefined => /^[^:]*:[^:]*:(.*)$/s.exec(download)?.[1]?.trim() || undefined

/** Rejects for an address that can't be read, or isn't a picture. */
export async function fetchDroppedImage(url: string): Promise<Blob> {
  const store = window.tovan?.localStore
  // The browser lets the page read nothing of other sites.
  const isForeign = /^https?:/i.test(url) && new URL(url).origin !== location.origin
  if (isForeign && store) {
    const { mimeType, bytes } = await store.fetchWebImage(url)
    return new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mimeType })
  }
  const response = await fetch(assetBytesUrl(url))
  const image = await response.blob()
  if (!response.ok || !image.type.startsWith('image/')) throw new Error('The address holds no picture.')
  return image
}
