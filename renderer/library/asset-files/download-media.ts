/*
 * Saves one image, video or recording to the user's computer by one of two ways. With a store and
 * a hash, the store exports its own file and its answer is passed on, which may be a cancellation.
 * Otherwise the bytes are fetched from the source address, given a file name with a fitting
 * extension, and handed to the browser as a download.
 */
import type { MediaExport } from '#bridge/local-store/media'
import { chooseMediaExtension, normalizeMediaExportFileName } from '#schema/media-export-name'
import { extensionFromMimeType, normalizeMimeType } from '#schema/media-types'
import { assetBytesUrl } from '../../foundation/asset-bytes'
import { localStore } from '../local-store'
import { fetchForeignImage } from './fetch-foreign-image'

export interface MediaDownload extends Omit<MediaExport, 'blobHash'> {
  blobHash?: string | null
  sourceUrl?: string | null
}

/** Stored media goes through the store's save dialog; anything else is fetched and left to the browser. */
export async function downloadGeneratedMedia({ blobHash, originalBlobHash, sourceUrl, kind, fileName }: MediaDownload) {
  const store = localStore()
  if (store && blobHash) return store.exportMediaFile({ blobHash, originalBlobHash, kind, fileName })
  if (!sourceUrl) throw new Error('Generated media is not available for download.')
  // Only images take the route through the main process. It answers undefined for an address of
  // the page's own origin or without the desktop bridge, and `fetchMedia` then takes over.
  const content = (kind === 'image' && (await fetchForeignImage(sourceUrl))) || (await fetchMedia(sourceUrl))
  // The base makes relative addresses parse, and `pathname` leaves out the query:
  // "/media/one.webp?size=2" gives ".webp".
  const ofAddress = /\.\w+$/.exec(new URL(sourceUrl, location.href).pathname)?.[0] ?? ''
  const extension = chooseMediaExtension(kind, [extensionFromMimeType(normalizeMimeType(content.type)), ofAddress])
  const filePath = normalizeMediaExportFileName(fileName, kind, extension)
  downloadBlob(filePath, content)
  return { status: 'exported', filePath } as const
}

/**
 * `fetch` resolves for an HTTP error too, so without this check an error page would be saved as
 * media.
 */
async function fetchMedia(url: string): Promise<Blob> {
  const answer = await fetch(assetBytesUrl(url))
  if (!answer.ok) throw new Error(`Media download failed with HTTP ${answer.status}.`)
  return answer.blob()
}

export function downloadBlob(fileName: string, content: Blob): void {
  const url = URL.createObjectURL(content)
  const link = Object.assign(document.createElement('a'), { href: url, download: fileName })
  document.body.append(link)
  link.click()
  link.remove()
  // An object URL keeps its blob in memory until it is revoked.
  URL.revokeObjectURL(url)
}
