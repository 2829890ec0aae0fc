import { setTimeout as sleep } from 'node:timers/promises'
import { failureMessage } from '#schema/generation/generation-error'
import { toRecord, toText } from '#schema/record-reading'
import { type MediaResponse, openMediaDownload } from '../../media-submission'
import type { NetworkSession } from '../../platform/network'
import type { IncomingFile } from '../../store'
import { CloudGenerationError, hasCode } from '../api/cloud-generation-error'
import type { CloudProxyMode } from '../cloud-config'
import type { MediaRoutes } from './media-routes'

export interface CloudMediaDownload {
  routes: MediaRoutes
  proxyMode: CloudProxyMode
  /** Its file holds the whole body afterwards, when the status is 200. */
  transfer: Transfer
}

type BodyFile = Pick<IncomingFile, 'sizeBytes' | 'append' | 'clear'>

const LAST_ATTEMPT = 3
const BRISK = { slowWindowMs: 10_000, minBytesPerSecond: 32_768 }
/** In place of a time limit, under which a large result would never arrive over a slow line. */
const BARELY_MOVING = { slowWindowMs: 300_000, minBytesPerSecond: 1024 }
const STRONG_TAG = /^"[^"\r\n]+"$/

/** Tries three times, by turns over the ways that there are, and goes on where it broke off when the server can vouch for that. */
export async function downloadCloudMedia(url: URL, download: CloudMediaDownload): Promise<{ status: number; mimeType: string | null }> {
  const { routes, proxyMode, transfer } = download
  const { file } = transfer
  const sessions = await routes.choose(url, proxyMode)
  const startedAt = Date.now()
  const log = (event: string, facts: object) =>
    console.info(`[TovanStudio][network] ${event}`, JSON.stringify({ origin: url.origin, ...facts, elapsedMs: Date.now() - startedAt }))

  for (let attempt = 1; ; attempt += 1) {
    const session = sessions[(attempt - 1) % sessions.length]!
    try {
      const { statusCode: status, mimeType } = await transfer.attempt(url, session, attempt < LAST_ATTEMPT)
      if (isBody(status)) {
        log('media-download-complete', { bytes: file.sizeBytes, attempts: attempt, resumed: status === 206 })
        if (proxyMode === 'auto') routes.remember(url, session)
        return { status: 200, mimeType }
      }
      if (attempt === LAST_ATTEMPT || !isPassingStatus(status)) return { status, mimeType }
      throw new Error(`Media HTTP ${status}.`)
    } catch (error) {
      if (hasCode(error, 'CLOUD_ASSET_STORE_FAILED')) throw error
      routes.forget(url)
      log('media-download-attempt-failed', { attempt, receivedBytes: file.sizeBytes, canResume: transfer.canResume })
      if (attempt === LAST_ATTEMPT) throw error
      await sleep(250 * attempt)
    }
  }
}

export function isPassingStatus(status: number): boolean {
  return status === 408 || status === 429 || status >= 500
}

/** The disk's fault, which no further download mends. */
export function throwStoreFailure(error: unknown): never {
  throw new CloudGenerationError(failureMessage(error), { code: 'CLOUD_ASSET_STORE_FAILED', retryable: true })
}

/** What is known of the body between attempts, also when they go to freshly signed addresses. */
export class Transfer {
  readonly file: BodyFile
  readonly maxBytes: number
  /** When the file last got further than ever. Fetching the same bytes again is no advance. */
  advancedAt = Date.now()
  #furthestBytes = 0
  /** Without it, what was received may belong to another body. */
  #entityTag: string | null = null
  #totalBytes: number | null = null
  #asksUnencoded = true

  constructor(file: BodyFile, maxBytes: number) {
    this.file = file
    this.maxBytes = maxBytes
  }

  get canResume(): boolean {
    return this.#entityTag !== null && this.file.sizeBytes > 0
  }

  /** The last attempt puts up with a slow line. */
  async attempt(url: URL, session: NetworkSession, wantsSpeed: boolean): Promise<MediaResponse> {
    const { file, maxBytes } = this
    if (!this.canResume) await this.#startOver()
    const headers = {
      ...(this.#asksUnencoded && { 'Accept-Encoding': 'identity' }),
      ...(this.#entityTag && { Range: `bytes=${file.sizeBytes}-`, 'If-Range': this.#entityTag }),
    }
    const floor = wantsSpeed ? BRISK : BARELY_MOVING
    const options = { session, userAgent: 'TovanStudio/0.1', headers, timeoutMs: 15_000, maxBytes, ...floor }
    try {
      return await openMediaDownload(url.href, options, (response, body) => this.#receive(response, body))
    } catch (error) {
      if (isDecodingFailure(error)) this.#asksUnencoded = false
      throw error
    }
  }

  async #receive(response: MediaResponse, body: AsyncIterable<Uint8Array>): Promise<MediaResponse> {
    const { file, maxBytes } = this
    // An address that has expired, or a busy server, says nothing against what has arrived. A range that is refused does.
    if (response.statusCode === 200 || response.statusCode === 416) await this.#startOver()
    if (!isBody(response.statusCode)) return response
    const isPlain = (response.contentEncoding ?? 'identity') === 'identity'
    if (response.statusCode === 200) this.#totalBytes = isPlain ? response.contentLength : null
    else if (isPlain)
      this.#totalBytes = this.#readResumedTotal(response) ?? (await this.#refuse('Media resume identity or Content-Range mismatch.'))
    else await this.#refuse('Encoded media cannot be safely resumed.')
    const allowedBytes = this.#totalBytes ?? maxBytes
    if (allowedBytes > maxBytes) await this.#refuse('Media size exceeds the download limit.')
    this.#entityTag = isPlain && STRONG_TAG.test(response.etag ?? '') ? response.etag : null

    for await (const chunk of body) {
      if (file.sizeBytes + chunk.byteLength > allowedBytes) await this.#refuse('Media body exceeds the declared size.')
      await file.append(chunk).catch(throwStoreFailure)
      if (file.sizeBytes > this.#furthestBytes) [this.#furthestBytes, this.advancedAt] = [file.sizeBytes, Date.now()]
    }
    if (file.sizeBytes === 0 || file.sizeBytes !== (this.#totalBytes ?? file.sizeBytes)) throw new Error('Incomplete media body.')
    // A whole body that fails its check has no rest to ask for.
    this.#entityTag = null
    return response
  }

  /** Null unless the answer is exactly the rest of the same body. */
  #readResumedTotal({ contentRange, contentLength, etag }: MediaResponse): number | null {
    const received = this.file.sizeBytes
    const [first, last, total = 0] =
      /^bytes (\d+)-(\d+)\/(\d+)$/
        .exec(contentRange ?? '')
        ?.slice(1)
        .map(Number) ?? []
    const isRest = first === received && last === total - 1 && (contentLength ?? total - received) === total - received
    return isRest && total === (this.#totalBytes ?? total) && etag === (this.#entityTag ?? etag) ? total : null
  }

  async #refuse(message: string): Promise<never> {
    await this.#startOver()
    throw new Error(message)
  }

  async #startOver(): Promise<void> {
    this.#entityTag = null
    this.#totalBytes = null
    await this.file.clear().catch(throwStoreFailure)
  }
}

const isBody = (status: number) => status === 200 || status === 206

/** zlib's and Brotli's codes, somewhere among the causes. */
function isDecodingFailure(error: unknown): boolean {
  const { code, cause } = toRecord(error)
  return /^(?:Z_|ERR__ERROR_|ERR_BROTLI)/.test(toText(code)) || (cause instanceof Error && isDecodingFailure(cause))
}
