import type { NetworkSession } from '../platform/network'

export interface MediaDownloadOptions {
  /** Decides the way through a proxy. */
  session: Pick<NetworkSession, 'fetch'>
  userAgent?: string
  headers?: Record<string, string>
  signal?: AbortSignal
  /** The longest time without a response or a chunk. */
  timeoutMs: number
  absoluteTimeoutMs?: number
  maxBytes: number
  /** The throughput is watched only when both are given. */
  slowWindowMs?: number
  minBytesPerSecond?: number
  onResponse?(response: MediaResponse): void
  onChunk?(chunk: Uint8Array): void
}

export interface MediaResponse {
  statusCode: number
  mimeType: string | null
  contentLength: number | null
  etag: string | null
  contentRange: string | null
  contentEncoding: string | null
}

/** The whole body in memory; none for a status outside 200 to 299. It never tries again: that is the caller's decision. */
export function downloadWithNetworkSession(url: string, options: MediaDownloadOptions): Promise<MediaResponse & { data: Buffer }> {
  return openMediaDownload(url, options, async (response, body) => {
    const chunks: Uint8Array[] = []
    for await (const chunk of body) chunks.push(chunk)
    return { ...response, data: Buffer.concat(chunks) }
  })
}

/** The same download for media of any size: `read` takes the chunks at its own pace. The request ends when `read` does. */
export async function openMediaDownload<Result>(
  url: string,
  options: MediaDownloadOptions,
  read: (response: MediaResponse, body: AsyncIterable<Uint8Array>) => Promise<Result>,
): Promise<Result> {
  const { session, userAgent, signal, maxBytes } = options
  if (signal?.aborted) throw cancellation(signal)
  const watch = new DownloadWatch(options)
  try {
    const headers = { ...(userAgent && { 'User-Agent': userAgent }), ...options.headers }
    const answer = await watch.wait(session.fetch(url, { headers, signal: watch.signal }))
    const response = describeResponse(answer)
    if ((response.contentLength ?? 0) > maxBytes) throw tooLarge(maxBytes)
    options.onResponse?.(response)
    return await read(response, readBody(answer, response, options, watch))
  } finally {
    watch.end()
  }
}

async function* readBody(answer: Response, response: MediaResponse, options: MediaDownloadOptions, watch: DownloadWatch) {
  if (!answer.ok || !answer.body) return
  const expectedBytes = (response.contentEncoding ?? 'identity') === 'identity' ? response.contentLength : null
  const endedEarly = (cause?: unknown) =>
    new Error(
      expectedBytes === null ? 'Generated media download was aborted.' : 'Media download ended before Content-Length was received.',
      { cause },
    )
  const reader: ReadableStreamDefaultReader<Uint8Array> = answer.body.getReader()
  watch.watchThroughput()
  for (;;) {
    const { value: chunk } = await watch.wait(reader.read(), endedEarly)
    if (!chunk) break
    watch.receivedBytes += chunk.byteLength
    if (watch.receivedBytes > options.maxBytes) throw tooLarge(options.maxBytes)
    options.onChunk?.(chunk)
    yield chunk
  }
  if (expectedBytes !== null && watch.receivedBytes !== expectedBytes) throw endedEarly()
}

/** Aborts the request for the first limit that it breaks. */
class DownloadWatch {
  receivedBytes = 0
  readonly #options: MediaDownloadOptions
  readonly #request = new AbortController()
  readonly #stall: NodeJS.Timeout
  readonly #timers: NodeJS.Timeout[] = []
  /** The time that the reader takes over a chunk is not the server's. */
  #waiting = false

  constructor(options: MediaDownloadOptions) {
    this.#options = options
    const { timeoutMs, absoluteTimeoutMs, signal } = options
    this.#stall = setTimeout(() => this.#waiting && this.#fail('Media download stalled.'), timeoutMs)
    if (absoluteTimeoutMs !== undefined)
      this.#timers.push(setTimeout(() => this.#fail('Media download deadline exceeded.'), absoluteTimeoutMs))
    signal?.addEventListener('abort', () => this.#request.abort(cancellation(signal)), { signal: this.signal })
  }

  get signal(): AbortSignal {
    return this.#request.signal
  }

  async wait<Value>(pending: Promise<Value>, explain = (error: unknown) => error): Promise<Value> {
    this.#waiting = true
    this.#stall.refresh()
    try {
      return await pending
    } catch (error) {
      throw this.signal.aborted ? this.signal.reason : explain(error)
    } finally {
      this.#waiting = false
    }
  }

  watchThroughput(): void {
    const { slowWindowMs, minBytesPerSecond } = this.#options
    if (slowWindowMs === undefined || minBytesPerSecond === undefined) return
    let last = { at: performance.now(), bytes: 0 }
    const check = () => {
      const now = { at: performance.now(), bytes: this.receivedBytes }
      if (((now.bytes - last.bytes) * 1000) / (now.at - last.at) < minBytesPerSecond) this.#fail('Media download throughput too low.')
      last = now
    }
    this.#timers.push(setInterval(check, slowWindowMs))
  }

  end(): void {
    for (const timer of [this.#stall, ...this.#timers]) clearTimeout(timer)
    this.#request.abort()
  }

  #fail(message: string): void {
    this.#request.abort(new Error(message))
  }
}

function describeResponse({ status, headers }: Response): MediaResponse {
  const header = (name: string) => headers.get(name)?.trim() || null
  // Repeated headers arrive joined by commas.
  const first = (name: string) => header(name)?.split(',')[0]!.trim() || null
  const length = first('content-length') ?? ''
  return {
    statusCode: status,
    mimeType: first('content-type'),
    contentLength: /^\d+$/.test(length) && Number.isSafeInteger(Number(length)) ? Number(length) : null,
    etag: header('etag'),
    contentRange: first('content-range'),
    contentEncoding: first('content-encoding'),
  }
}

const tooLarge = (maxBytes: number) => new Error(`Generated media download exceeds ${maxBytes} bytes.`)

/** A signal that was given no reason makes one up. */
function cancellation({ reason }: AbortSignal): unknown {
  return reason instanceof DOMException && reason.name === 'AbortError' ? new Error('Media download canceled.') : reason
}
