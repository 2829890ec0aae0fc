import { failureMessage } from '#schema/generation/technical-message'
import { parseJson } from '#schema/large-json'
import { compress, encodeInSteps } from '../platform/json-in-steps'
import { runInSteps } from '../platform/run-in-steps'
import { AuthRequestError, refusalError, timeoutError } from './auth-request-error'
import { FileForm } from './file-form'

/** Where a request goes, and in whose name. */
export interface CloudTarget {
  baseUrl: string
  token?: string
}

export interface RequestOptions {
  /** From the last bytes that moved, so that a slow line may take its time. Without it there is no limit. */
  timeoutMs?: number
}

export interface CloudRequest extends RequestOptions {
  method: string
  /** With its query. */
  path: string
  /** A multipart form, or a value that is sent as JSON. */
  body?: unknown
}

const PART_BYTES = 64 * 1024

/** A JSON body that may be so long that nothing else must wait while it is written. */
export class LongJson {
  readonly value: unknown
  /** Worth a refusal by a service that hasn't said yet whether it takes compressed requests. */
  readonly triesCompression: boolean
  /** What goes over the line. Known once it is sent. */
  sentBytes = 0

  constructor(value: unknown, { triesCompression = false } = {}) {
    this.value = value
    this.triesCompression = triesCompression
  }
}

/** Whether a service takes compressed requests, by its address. Unknown until it has said so, or has answered one. */
const takesGzip = new Map<string, boolean>()
/** Those by which a service says that it can't read a body. */
const UNREAD_STATUSES = [400, 415, 422]

/** One exchange with the cloud service. A body that isn't JSON is answered as its text. */
export async function rawRequest(
  send: typeof fetch,
  target: CloudTarget,
  request: CloudRequest,
): Promise<{ response: Response; body: unknown }> {
  const { baseUrl, token } = target
  const { method, path, body, timeoutMs } = request
  const address = serviceAddress(baseUrl, path)
  const { signal, extend, end } = timeLimit(timeoutMs)
  try {
    const isCompressed = body instanceof LongJson && (takesGzip.get(baseUrl) ?? body.triesCompression)
    const content = body instanceof LongJson ? await encodeLongJson(body, isCompressed, extend) : encodeBody(body, extend)
    const headers = { Accept: 'application/json', ...bearer(token), ...content.headers }
    const response = await send(address, { ...content, method, headers, signal })
    const isUnread = UNREAD_STATUSES.includes(response.status)
    const isTried = isCompressed && !takesGzip.has(baseUrl)
    if (response.headers.get('accept-encoding')?.includes('gzip')) takesGzip.set(baseUrl, true)
    else if (isTried && response.ok) takesGzip.set(baseUrl, true)
    else if (response.status === 415 || (isTried && (isUnread || response.status >= 500))) takesGzip.set(baseUrl, false)
    if (isTried && isUnread) {
      await response.body?.cancel()
      return await rawRequest(send, target, request)
    }
    const answer = await readBody(response, extend)
    if (!response.ok) throw refusalError(response, answer)
    return { response, body: answer }
  } catch (error) {
    if (error instanceof AuthRequestError) throw error
    if (signal.aborted) throw timeoutError('Cloud request timed out.')
    throw new AuthRequestError(failureMessage(error), { transient: true })
  } finally {
    end()
  }
}

/**
 * The token goes only to the service itself, never to the storage behind a signed address. A transfer that breaks or stands
 * still goes on where it was, as long as each attempt brings more.
 */
export async function* download(send: typeof fetch, { baseUrl, token }: CloudTarget, address: string, { timeoutMs }: RequestOptions = {}) {
  const url = new URL(address, baseUrl)
  const credential = url.origin === new URL(baseUrl).origin ? bearer(token) : {}
  let received = 0
  for (let tag: string | null = null; ; ) {
    const { signal, extend, end } = timeLimit(timeoutMs)
    const before = received
    try {
      const rest = tag === null ? undefined : { Range: `bytes=${received}-`, 'If-Range': tag }
      const response = await send(url, { headers: { ...credential, ...rest }, signal })
      if (!response.ok || (rest && !continues(response, received))) {
        await response.body?.cancel()
        throw new Error(`Cloud asset download failed with HTTP ${response.status}.`)
      }
      tag = readStrongTag(response)
      for await (const chunk of response.body ?? []) {
        extend()
        received += chunk.byteLength
        yield chunk
      }
      return
    } catch (error) {
      const canGoOn = tag !== null && received > before
      if (!canGoOn) throw signal.aborted ? timeoutError('Cloud asset download timed out.') : error
    } finally {
      end()
    }
  }
}

/** Whether the answer is the rest of what has been received. */
function continues({ status, headers }: Response, received: number): boolean {
  return status === 206 && headers.get('content-range')?.startsWith(`bytes ${received}-`) === true
}

/** Without one, or with an encoding, another answer may be of other bytes. */
function readStrongTag({ headers }: Response): string | null {
  const tag = headers.get('etag')
  return tag?.startsWith('"') && !headers.has('content-encoding') ? tag : null
}

type Content = Omit<RequestInit, 'headers'> & { headers?: Record<string, string> }

/** A request that may be redirected keeps all that it has sent. */
const inParts = { duplex: 'half', redirect: 'error' } as const

async function encodeLongJson(body: LongJson, isCompressed: boolean, onProgress: () => void): Promise<Content> {
  async function* read() {
    for await (const chunk of encodeInSteps(body.value)) {
      onProgress()
      yield chunk
    }
  }
  const chunks = isCompressed ? [await compress(read())] : await collect(read())
  body.sentBytes = chunks.reduce((length, chunk) => length + chunk.length, 0)
  const headers = { 'Content-Type': 'application/json', 'Content-Length': String(body.sentBytes) }
  return { body: readParts(chunks, onProgress), headers: { ...headers, ...(isCompressed && { 'Content-Encoding': 'gzip' }) }, ...inParts }
}

/** Not put together: for a large content, that alone takes a while. */
async function collect(chunks: AsyncIterable<Uint8Array>): Promise<Uint8Array[]> {
  const collected: Uint8Array[] = []
  for await (const chunk of chunks) collected.push(chunk)
  return collected
}

function encodeBody(body: unknown, onProgress: () => void): Content {
  if (body === undefined || body instanceof FormData) return { body }
  if (body instanceof FileForm) return { body: body.read(onProgress), headers: body.headers, ...inParts }
  const headers = { 'Content-Type': 'application/json' }
  const text = JSON.stringify(body)
  if (text.length <= PART_BYTES) return { body: text, headers }
  const bytes = Buffer.from(text)
  return { body: readParts([bytes], onProgress), headers: { ...headers, 'Content-Length': String(bytes.length) }, ...inParts }
}

/** Sent as a whole, a large project on a slow line would look like a request that stands still. */
async function* readParts(chunks: readonly Uint8Array[], onProgress: () => void): AsyncGenerator<Uint8Array> {
  for (const chunk of chunks) {
    for (let start = 0; start < chunk.length; start += PART_BYTES) {
      yield chunk.subarray(start, start + PART_BYTES)
      onProgress()
    }
  }
}

/** A large project is read in steps, between which other work has its turn. */
async function readBody({ body }: Response, onProgress: () => void): Promise<unknown> {
  async function* read() {
    for await (const chunk of body ?? []) {
      onProgress()
      yield chunk
    }
  }
  const bytes = await runInSteps(joinChunks(await collect(read())))
  try {
    return await runInSteps(parseJson(bytes))
  } catch {
    return new TextDecoder().decode(bytes)
  }
}

const JOINED_AT_ONCE = 4 * 1024 * 1024

function* joinChunks(chunks: readonly Uint8Array[]): Generator<void, Uint8Array> {
  const bytes = Buffer.allocUnsafe(chunks.reduce((length, chunk) => length + chunk.length, 0))
  let [length, stepEnd] = [0, JOINED_AT_ONCE]
  for (const chunk of chunks) {
    bytes.set(chunk, length)
    length += chunk.length
    if (length < stepEnd) continue
    stepEnd = length + JOINED_AT_ONCE
    yield
  }
  return bytes
}

/** Some paths come from answers, and one like "@host/" would send the token elsewhere. */
function serviceAddress(baseUrl: string, path: string): string {
  const address = baseUrl + path
  if (path.startsWith('/') && URL.parse(address)?.origin === new URL(baseUrl).origin) return address
  throw new AuthRequestError('The path of a cloud request must begin with "/".')
}

const bearer = (token: string | undefined): Record<string, string> => (token ? { Authorization: `Bearer ${token}` } : {})

function timeLimit(timeoutMs: number | undefined) {
  const controller = new AbortController()
  const timer = timeoutMs === undefined ? undefined : setTimeout(() => controller.abort(), timeoutMs).unref()
  return { signal: controller.signal, extend: () => void timer?.refresh(), end: () => clearTimeout(timer) }
}
