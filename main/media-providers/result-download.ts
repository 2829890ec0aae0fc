import { createTovanAssetUrl } from '#schema/blob-hash'
import type { GeneratedVideoAsset } from '#schema/generation/results'
import { extensionFromMimeType, normalizeMimeType } from '#schema/media-types'
import { withPlayableVideo } from '../media'
import { downloadWithNetworkSession, type MediaDownloadOptions, openMediaDownload } from '../media-submission'
import type { IncomingFile } from '../store'
import { toRecord } from '#schema/record-reading'
import { type AdapterServices, pause } from './adapter-services'
import type { ResultOrigin } from './generated-assets'
import { detectImageMimeType } from './image-answer'
import { describeFailure, isPassingFailure, MediaProviderError, ResultStorageError } from './provider-errors'
import { MB, USER_AGENT } from './provider-http'
import { mimeTypeFromFileName } from './references/reference-media'

/** Anything smaller is an error page. */
export const MIN_RESULT_BYTES = 1000
export const MAX_IMAGE_BYTES = 64 * MB
/** For an image that its order's answer has named. It lies ready, so that a line without data for so long is dead, and another is tried. */
export const READY_IMAGE_TIMEOUT_MS = 180_000
/** The provider has finished the result, and it doesn't arrive. */
const RESULT_UNREACHABLE = 'PROVIDER_RESULT_UNREACHABLE'
const MAX_VIDEO_BYTES = 500 * MB

/** Three and a half minutes in all. */
const DOWNLOAD_ATTEMPTS = 15
const RETRY_BASE_DELAY_MS = 2000

/** Also with the key: the file is still on its way to where it will be. */
const LATE = [404, 410]
const VIDEO_BOXES = ['ftyp', 'moov', 'mdat', 'wide', 'free', 'skip']
/** Of WebM, in its first bytes. */
const MATROSKA = '\x1a\x45\xdf\xa3'

type DownloadServices = Pick<AdapterServices, 'network' | 'store' | 'wait'>

interface ResultDownload extends Partial<Pick<MediaDownloadOptions, 'session' | 'headers' | 'maxBytes'>> {
  url: string
  /** Asks the task for a new address, for one that was refused. Absent where nothing else leads to the result. */
  renewUrl?: () => Promise<string>
  /** The longest time without data. A slow line may take as long as it needs. */
  timeoutMs: number
  /** For a service that wants the user's key here, too: its refusals can be about that. */
  refused?: (status: number) => Error
}

export interface VideoResultDownload extends ResultDownload {
  origin: ResultOrigin
  /** The file's name without its extension. */
  name: string
  /** What the answer or the address says when absent. */
  mimeType?: string
  /** Null to measure it. */
  durationSeconds: number | null
  /** All of it has arrived. */
  onStoring(): void
}

export function downloadImageResult(services: DownloadServices, download: ResultDownload): Promise<{ data: Buffer; mimeType: string }> {
  const options = { session: services.network, timeoutMs: download.timeoutMs, maxBytes: MAX_IMAGE_BYTES, userAgent: USER_AGENT }
  return fetchPatiently(services, download, async (url) => {
    const { statusCode, data, mimeType } = await downloadWithNetworkSession(url, options)
    requireSuccess(statusCode, download)
    const told = normalizeMimeType(mimeType)
    const found = detectImageMimeType(data) ?? (told?.startsWith('image/') && told)
    if (!found || data.length < MIN_RESULT_BYTES) throw notTheResult('an image')
    return { data, mimeType: found }
  })
}

/** Writes the video into the store as it arrives, so that its size costs no memory. Nothing stays of one that fails. */
export function downloadVideoResult(services: DownloadServices, download: VideoResultDownload): Promise<GeneratedVideoAsset> {
  return fetchPatiently(services, download, (url) => downloadVideoOnce(services, download, url))
}

function requireSuccess(status: number, { refused = undelivered }: ResultDownload): void {
  if (status < 200 || status > 299) throw refused(status)
}

/** Storage services answer so when an address has expired. The user's key has no part in it. */
function undelivered(status: number): MediaProviderError {
  return new MediaProviderError(`Result download HTTP ${status}.`, { status, code: RESULT_UNREACHABLE, retryable: true })
}

/** A proxy answers with a page of its own, such as one to sign in, and says that all is well. */
function notTheResult(wanted: string): MediaProviderError {
  return new MediaProviderError(`The download was not ${wanted}.`, { code: RESULT_UNREACHABLE, retryable: true })
}

const isVideo = (head: string) => VIDEO_BOXES.includes(head.slice(4, 8)) || head.startsWith(MATROSKA)

/** The result is paid for, and one refusal says little of where it is. */
async function fetchPatiently<Result>(
  services: Pick<AdapterServices, 'wait'>,
  { url: first, renewUrl }: ResultDownload,
  download: (url: string) => Promise<Result>,
): Promise<Result> {
  let url = first
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await download(url)
    } catch (error) {
      const { status, code } = toRecord(error)
      const isUndelivered = code === RESULT_UNREACHABLE || LATE.includes(Number(status))
      if (attempt === DOWNLOAD_ATTEMPTS || error instanceof ResultStorageError || !(isUndelivered || isPassingFailure(error))) throw error
      console.warn(JSON.stringify({ event: 'generated_media_download_retry', attempt, message: describeFailure(error) }))
      await pause(services, RETRY_BASE_DELAY_MS * attempt)
      if (isUndelivered && renewUrl) url = await renewUrl().catch(() => url)
    }
  }
}

function downloadVideoOnce({ network, store }: DownloadServices, download: VideoResultDownload, url: string): Promise<GeneratedVideoAsset> {
  const { origin, timeoutMs, headers, durationSeconds, session = network, maxBytes = MAX_VIDEO_BYTES } = download
  return openMediaDownload(url, { session, headers, timeoutMs, maxBytes, userAgent: USER_AGENT }, async (response, body) => {
    requireSuccess(response.statusCode, download)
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
        if (sizeBytes < MIN_RESULT_BYTES || !isVideo(head.toString('latin1'))) throw notTheResult('a video')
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
