import { createTovanAssetUrl } from '#schema/blob-hash'
import type { GeneratedVideoAsset } from '#schema/generation/results'
import { extensionFromMimeType, normalizeMimeType } from '#schema/media-types'
import { withPlayableVideo } from '../media'
import { downloadWithNetworkSession, type MediaDownloadOptions, openMediaDownload } from '../media-submission'
import type { IncomingFile } from '../store'
import { type AdapterServices, pause } from './adapter-services'
import type { ResultOrigin } from './generated-assets'
import { describeFailure, isPassingFailure, type ProviderFailureFacts, ResultStorageError } from './provider-errors'
import { MB, USER_AGENT } from './provider-http'
import { mimeTypeFromFileName } from './references/reference-media'

/** Anything smaller is an error page. */
export const MIN_RESULT_BYTES = 1000
export const MAX_IMAGE_BYTES = 64 * MB
const MAX_VIDEO_BYTES = 500 * MB

/** Three and a half minutes in all. */
const DOWNLOAD_ATTEMPTS = 15
const RETRY_BASE_DELAY_MS = 2000

type DownloadServices = Pick<AdapterServices, 'network' | 'store' | 'wait'>

interface ResultDownload extends Partial<Pick<MediaDownloadOptions, 'session' | 'headers' | 'maxBytes'>> {
  url: string
  /** The longest time without data. A slow line may take as long as it needs. */
  timeoutMs: number
  refused: (status: number, facts: ProviderFailureFacts) => Error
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

export function downloadImageResult(services: AdapterServices, { url, timeoutMs, refused }: ResultDownload) {
  const options = { session: services.network, timeoutMs, maxBytes: MAX_IMAGE_BYTES, userAgent: USER_AGENT }
  return fetchPatiently(services, async () => {
    const { statusCode, data, mimeType } = await downloadWithNetworkSession(url, options)
    if (statusCode < 200 || statusCode > 299) throw refused(statusCode, refusedDownload(statusCode))
    return { data, mimeType: normalizeMimeType(mimeType) }
  })
}

/** Writes the video into the store as it arrives, so that its size costs no memory. Nothing stays of one that fails. */
export function downloadVideoResult(services: DownloadServices, download: VideoResultDownload): Promise<GeneratedVideoAsset> {
  return fetchPatiently(services, () => downloadVideoOnce(services, download))
}

/** Storage services answer so when the address of a result has expired. The user's key has no part in it. */
function refusedDownload(status: number): ProviderFailureFacts {
  return { status, ...([401, 403, 404, 410].includes(status) && { code: 'CLOUD_ASSET_DOWNLOAD_NOT_FOUND' }) }
}

/** The result is paid for, and the interface has no way to ask for it again once its run has failed. */
async function fetchPatiently<Result>(services: Pick<AdapterServices, 'wait'>, download: () => Promise<Result>): Promise<Result> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await download()
    } catch (error) {
      if (attempt === DOWNLOAD_ATTEMPTS || error instanceof ResultStorageError || !isPassingFailure(error)) throw error
      console.warn(JSON.stringify({ event: 'generated_media_download_retry', attempt, message: describeFailure(error) }))
      await pause(services, RETRY_BASE_DELAY_MS * attempt)
    }
  }
}

function downloadVideoOnce({ network, store }: DownloadServices, download: VideoResultDownload): Promise<GeneratedVideoAsset> {
  const { url, origin, timeoutMs, headers, durationSeconds, session = network, maxBytes = MAX_VIDEO_BYTES } = download
  return openMediaDownload(url, { session, headers, timeoutMs, maxBytes, userAgent: USER_AGENT }, async (response, body) => {
    if (response.statusCode < 200 || response.statusCode > 299)
      throw download.refused(response.statusCode, refusedDownload(response.statusCode))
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
    const video = { kind: 'video', mimeType, fileName, durationSeconds, generationSource } as const
    let file: IncomingFile | undefined
    try {
      file = await store.assets.openIncomingFile()
      for await (const chunk of content()) await file.append(chunk)
      const asset = await withPlayableVideo(file, (arrived) => store.assets.storeGeneratedMedia({ ...video, content: arrived }))
      return { ...asset, ...origin, videoUrl: createTovanAssetUrl(asset.blobHash) }
    } catch (cause) {
      throw downloadFailure ?? new ResultStorageError(cause)
    } finally {
      await file?.discard()
    }
  })
}

/** Storage services often answer "application/octet-stream". */
function normalizeVideoMimeType(contentType: string | null, url: string): string {
  const told = [normalizeMimeType(contentType), mimeTypeFromFileName(new URL(url).pathname)]
  return told.find((type) => type === 'video/mp4' || type === 'video/quicktime' || type === 'video/webm') ?? 'video/mp4'
}
