import { createTovanAssetUrl } from '#schema/blob-hash'
import type { GeneratedVideoAsset } from '#schema/generation/results'
import { extensionFromMimeType, normalizeMimeType } from '#schema/media-types'
import { downloadWithNetworkSession, type MediaDownloadOptions, openMediaDownload } from '../media-submission'
import type { AdapterServices } from './adapter-services'
import type { ResultOrigin } from './generated-assets'
import { describeFailure, MediaProviderError } from './provider-errors'
import { MB, USER_AGENT } from './provider-http'
import { mimeTypeFromFileName } from './references/reference-media'

/** Anything smaller is an error page. */
export const MIN_RESULT_BYTES = 1000
export const MAX_IMAGE_BYTES = 64 * MB
export const MAX_VIDEO_BYTES = 500 * MB

interface ResultDownload extends Partial<Pick<MediaDownloadOptions, 'session' | 'headers' | 'maxBytes'>> {
  url: string
  /** The longest time without data. A slow line may take as long as it needs. */
  timeoutMs: number
  refused: (status: number) => Error
}

export interface VideoResultDownload extends ResultDownload {
  origin: ResultOrigin
  /** The file's name without its extension. */
  name: string
  /** What the answer or the address says when absent. */
  mimeType?: string
  /** Null to measure it. */
  durationSeconds: number | null
  /** Throws when what has arrived is no video. `head` is its first twelve bytes. */
  check(received: { sizeBytes: number; head: Buffer }): void
  /** All of it has arrived. */
  onStoring(): void
}

/** The video was fetched, or could have been, but the store didn't take it: fetching it again is of no use. */
export class ResultStorageError extends MediaProviderError {
  override name = 'ResultStorageError'
}

export async function downloadImageResult({ network }: AdapterServices, { url, timeoutMs, refused }: ResultDownload) {
  const options = { session: network, timeoutMs, maxBytes: MAX_IMAGE_BYTES, userAgent: USER_AGENT }
  const { statusCode, data, mimeType } = await downloadWithNetworkSession(url, options)
  if (statusCode < 200 || statusCode > 299) throw refused(statusCode)
  return { data, mimeType: normalizeMimeType(mimeType) }
}

/** Writes the video into the store as it arrives, so that its size costs no memory. Nothing stays of one that fails. */
export function downloadVideoResult(
  { network, store }: Pick<AdapterServices, 'network' | 'store'>,
  download: VideoResultDownload,
): Promise<GeneratedVideoAsset> {
  const { url, origin, timeoutMs, headers, durationSeconds, session = network, maxBytes = MAX_VIDEO_BYTES } = download
  return openMediaDownload(url, { session, headers, timeoutMs, maxBytes, userAgent: USER_AGENT }, async (response, body) => {
    if (response.statusCode < 200 || response.statusCode > 299) throw download.refused(response.statusCode)
    let downloadFailure: unknown
    async function* content() {
      try {
        let sizeBytes = 0
        let head = Buffer.alloc(0)
        for await (const chunk of body) {
          if (head.length < 12) head = Buffer.concat([head, chunk.subarray(0, 12 - head.length)])
          sizeBytes += chunk.length
          yield chunk
        }
        download.check({ sizeBytes, head })
      } catch (error) {
        downloadFailure = error
        throw error
      }
      download.onStoring()
    }
    const mimeType = download.mimeType ?? normalizeVideoMimeType(response.mimeType, url)
    const fileName = download.name + extensionFromMimeType(mimeType)
    const { generationSource } = origin
    try {
      const asset = await store.assets.storeGeneratedMedia({
        kind: 'video',
        content: content(),
        mimeType,
        fileName,
        durationSeconds,
        generationSource,
      })
      return { ...asset, ...origin, videoUrl: createTovanAssetUrl(asset.blobHash) }
    } catch (cause) {
      throw downloadFailure ?? new ResultStorageError(describeFailure(cause), { cause })
    }
  })
}

/** Storage services often answer "application/octet-stream". */
function normalizeVideoMimeType(contentType: string | null, url: string): string {
  const told = [normalizeMimeType(contentType), mimeTypeFromFileName(new URL(url).pathname)]
  return told.find((type) => type === 'video/mp4' || type === 'video/quicktime' || type === 'video/webm') ?? 'video/mp4'
}
