import { assetBytesUrl } from '../../foundation/asset-bytes'
import { fetchForeignImage } from '../../library/asset-files/fetch-foreign-image'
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
  const foreign = await fetchForeignImage(url)
  if (foreign) return foreign
  const response = await fetch(assetBytesUrl(url))
  const image = await response.blob()
  if (!response.ok || !image.type.startsWith('image/')) throw new Error('The address holds no picture.')
  return image
}
