/*
 * Sends one piece of media by HTTP PUT to an address that a storage service has signed.
 * uploadFileToSignedUrl checks the address and the size of a local file, then hands over to
 * uploadToSignedUrl, which takes bytes or a file and does the sending. Success is a 2xx status
 * with its answer read to the end; everything else rejects. The request, the file stream and the
 * timer belong to one call and are released when it ends.
 */
import { createReadStream } from 'node:fs'
import { request as httpRequest } from 'node:http'
import { request as httpsRequest } from 'node:https'
import { clamp, type JsonRecord } from '#schema/record-reading'
import { toWebAddress } from '../provider-http'
import type { ReferenceContent } from './reference-upload'

interface UploadOptions {
  signal?: AbortSignal
  timeoutMs?: number
}

export const UPLOAD_TIMEOUT_MS = 10 * 60_000
const READ_BYTES = 512 * 1024
/** What storage services put under their signatures. */
const ALLOWED_HEADER = /^(?:content-(?:type|md5|disposition)|cache-control|if-none-match|x-(?:tos|amz|goog|oss|ms)-[\w-]+)$/i

export function normalizePublicUrl(url: string, label: string): string {
  const address = toWebAddress(url)
  if (!address) throw new Error(`${label} must be an absolute http(s) URL without credentials.`)
  return address
}

export async function uploadFileToSignedUrl(
  url: string,
  headers: JsonRecord,
  filePath: string,
  mimeType: string,
  sizeBytes: number,
  options?: UploadOptions,
): Promise<void> {
  const address = normalizePublicUrl(url, 'Signed upload URL')
  if (!address.startsWith('https:')) throw new Error('Signed file upload requires HTTPS.')
  if (!Number.isSafeInteger(sizeBytes) || sizeBytes < 1) throw new Error('Signed file upload requires a positive file size.')
  // The given headers are spread last, so a content type that came with the signature wins over
  // the file's own.
  await uploadToSignedUrl(address, { 'content-type': mimeType, ...headers }, { currentPath: () => filePath }, sizeBytes, options)
}

/** One PUT, over a direct connection of its own. */
export async function uploadToSignedUrl(
  url: string,
  givenHeaders: JsonRecord,
  content: ReferenceContent,
  sizeBytes: number,
  { signal, timeoutMs = UPLOAD_TIMEOUT_MS }: UploadOptions = {},
): Promise<void> {
  signal?.throwIfAborted()
  // Other names are dropped, a given Content-Length among them, so the size set below is the one
  // that is sent.
  const allowed = Object.entries(givenHeaders).filter(([name, value]) => ALLOWED_HEADER.test(name) && typeof value === 'string')
  const headers = { ...Object.fromEntries(allowed), 'Content-Length': String(sizeBytes) }
  const request = (url.startsWith('https:') ? httpsRequest : httpRequest)(url, { method: 'PUT', headers, signal, agent: false })
  const file = 'currentPath' in content ? createReadStream(content.currentPath(), { highWaterMark: READ_BYTES }) : undefined
  let timer: NodeJS.Timeout | undefined
  try {
    await new Promise<void>((resolve, reject) => {
      const fail = (what: string) => reject(new Error(`Platform reference upload ${what}.`))
      let isAnswered = false
      // The limit spans the whole exchange, not just silence. It is held between 1 ms and ten
      // minutes, so a longer timeoutMs has no effect.
      timer = setTimeout(() => fail('timed out'), clamp(timeoutMs, 1, UPLOAD_TIMEOUT_MS))
      request.on('error', reject)
      // A connection can close without an error or an answer, and the promise would then stay
      // pending. Once an answer has begun, its own handlers decide.
      request.on('close', () => isAnswered || fail('connection closed'))
      request.on('response', (response) => {
        isAnswered = true
        const status = response.statusCode ?? 0
        response.on('error', () => fail('response interrupted'))
        // The body is of no use, but it has to be drained with resume, or its end event would not
        // come.
        response.on('end', () => (status >= 200 && status < 300 ? resolve() : fail(`failed (HTTP ${status})`))).resume()
      })
      if ('data' in content) request.end(content.data)
      file?.on('error', reject).pipe(request)
    })
  } finally {
    // A timeout only rejects the promise; destroying the stream and the request is what stops the
    // sending.
    clearTimeout(timer)
    file?.destroy()
    request.destroy()
  }
}
