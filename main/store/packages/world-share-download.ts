/*
 * Fetches a package over HTTP and writes it to disk chunk by chunk, within limits on size,
 * silence, total time and redirects. Two timers share one abort controller, whose signal goes to
 * each request. Redirects are followed by hand, so that each target is validated before it is
 * requested. Whatever fails inside the download leaves it as a ShareLinkError.
 */
import { open } from 'node:fs/promises'
import { ShareLinkError, type ShareLinkPolicy, validateRedirectTarget } from './world-share-url'

export interface DownloadOptions {
  fetch: typeof globalThis.fetch
  policy: ShareLinkPolicy
  /** Of the package. */
  maxBytes?: number
  /** The longest silence of the server. */
  idleTimeoutMs?: number
  totalTimeoutMs?: number
}

const MAX_REDIRECTS = 5
const ZIP_PREFIX = Buffer.from('PK\x03\x04')
const TEXTUAL_TYPE = /^\s*(text\/|application\/(json|xml|xhtml\+xml|javascript)\b)/i

/** Streams the package into a new file. On a failure, part of it may be there. */
export async function downloadWorldSharePackage(url: URL, filePath: string, options: DownloadOptions): Promise<{ bytes: number }> {
  const { maxBytes = 2 * 1024 ** 3, idleTimeoutMs = 30_000, totalTimeoutMs = 60 * 60_000 } = options
  const request = new AbortController()
  // The abort reason is the finished error, so the catch block below can tell which timer ran out.
  const giveUp = (text: string) => request.abort(new ShareLinkError('TIMEOUT', text))
  const total = setTimeout(giveUp, totalTimeoutMs, 'Share link download took too long.')
  const idle = setTimeout(giveUp, idleTimeoutMs, 'Share link stopped responding.')
  try {
    const response = await requestPackage(url, options, request.signal, () => idle.refresh())
    const tooLarge = new ShareLinkError('TOO_LARGE', `Share package exceeds ${maxBytes} bytes.`)
    // A missing header counts as 0 and an unreadable one as NaN, so neither is refused here. The
    // byte count in the loop decides then.
    if (Number(response.headers.get('content-length')) > maxBytes) throw tooLarge
    // The flag wx makes opening fail if the file exists already.
    const file = await open(filePath, 'wx')
    try {
      let [bytes, start] = [0, Buffer.alloc(0)]
      for await (const chunk of response.body ?? []) {
        idle.refresh()
        bytes += chunk.length
        if (bytes > maxBytes) throw tooLarge
        // The signature may be split over chunks: after 2 bytes and then 10, start holds 2 + 4 =
        // 6, and its first four are compared before this chunk is written.
        if (start.length < ZIP_PREFIX.length) {
          start = Buffer.concat([start, chunk.subarray(0, ZIP_PREFIX.length)])
          if (start.length >= ZIP_PREFIX.length) requireZipStart(start)
        }
        await file.writeFile(chunk)
        // Restarts the timer after the write, so that time spent on the disk is not taken from the
        // server's next wait.
        idle.refresh()
      }
      // Catches bodies that end before four bytes have come, including empty ones.
      requireZipStart(start)
      return { bytes }
    } finally {
      await file.close()
    }
  } catch (error) {
    throw toShareLinkError(request.signal.aborted ? request.signal.reason : error)
  } finally {
    clearTimeout(total)
    clearTimeout(idle)
    // Drops a response that was given up unread. The catch block has looked at the signal by now,
    // so this cannot pass for a timeout.
    request.abort()
  }
}

async function requestPackage(
  url: URL,
  { fetch, policy }: DownloadOptions,
  signal: AbortSignal,
  onProgress: () => void,
): Promise<Response> {
  let address = url
  // Counts from 0 to 5, which allows six requests and therefore five followed redirects.
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    const response = await fetch(address.href, { signal, redirect: 'manual' })
    onProgress()
    const target = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null
    if (target === null) return requirePackageResponse(response)
    await response.body?.cancel()
    // Relative targets are resolved against the current address. One that cannot be parsed is
    // passed on as it is, for the validation to refuse.
    address = validateRedirectTarget(URL.canParse(target, address.href) ? new URL(target, address).href : target, policy)
  }
  throw new ShareLinkError('UNAVAILABLE', 'Share link redirected too many times.')
}

function requirePackageResponse(response: Response): Response {
  const { status, ok, headers } = response
  if (!ok) throw new ShareLinkError(status === 404 || status === 410 ? 'EXPIRED' : 'UNAVAILABLE', `Share link returned HTTP ${status}.`)
  // A missing content type passes, and the first bytes decide later.
  if (TEXTUAL_TYPE.test(headers.get('content-type') ?? '')) throw notPackage()
  return response
}

function requireZipStart(start: Buffer): void {
  if (!start.subarray(0, ZIP_PREFIX.length).equals(ZIP_PREFIX)) throw notPackage()
}

function notPackage(): ShareLinkError {
  return new ShareLinkError('NOT_PACKAGE', 'Share link did not return a .world package.')
}

function toShareLinkError(error: unknown): ShareLinkError {
  if (error instanceof ShareLinkError) return error
  if (!(error instanceof Error)) return new ShareLinkError('NETWORK', String(error))
  // This is how fetch tells that the connection broke off. Of other failures, only the cause says anything.
  if (error.message === 'terminated') return new ShareLinkError('NETWORK', 'Share link download was interrupted.', { cause: error })
  const { message } = error.cause instanceof Error ? error.cause : error
  return new ShareLinkError('NETWORK', message, { cause: error })
}
