import { createHash, randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { PlatformReferenceUploadConfig } from '#schema/generation/provider-configs'
import { isRecord, readString, toRecord } from '#schema/record-reading'
import { runWithConcurrency } from '#schema/run-with-concurrency'
import { parseJsonOrNothing } from '../../provider-keys/provider-messages'
import { type AdapterServices, pause } from '../adapter-services'
import { describeFailure, FinalProviderError, isRetryableHttpStatus } from '../provider-errors'
import { type Fetch, fetchWithTimeout, joinUrl } from '../provider-http'
import {
  MAX_REFERENCE_UPLOAD_BYTES,
  noUploadService,
  type ReferenceUploader,
  type ReferenceUploadInput,
  referenceTooLarge,
  referenceUploadConcurrency,
} from './reference-upload'
import { normalizePublicUrl, uploadToSignedUrl } from './signed-upload'

interface Deps extends Pick<AdapterServices, 'wait'> {
  config: PlatformReferenceUploadConfig
  fetch: Fetch
  userDataFolder: string
}

class PlatformReferenceUploadError extends FinalProviderError {
  override name = 'PlatformReferenceUploadError'
}

/** As many as the most generous model takes. */
const MAX_BATCH_REFERENCES = 50
const INIT_ATTEMPTS = 3
const INIT_RETRY_BASE_DELAY_MS = 1000
const INIT_TIMEOUT_MS = 30_000

/** Asks the cloud service for signed addresses and sends the media there. The service knows the installation, not the account. */
export class PlatformReferenceUploadClient implements ReferenceUploader {
  readonly #deps: Deps

  constructor(deps: Deps) {
    this.#deps = deps
  }

  async uploadReference(input: ReferenceUploadInput): Promise<string> {
    const [url] = await this.uploadReferences([input])
    return url!
  }

  async uploadReferences(inputs: readonly ReferenceUploadInput[]): Promise<string[]> {
    if (inputs.length === 0) return []
    const { baseUrl } = this.#deps.config
    if (baseUrl === null) throw noUploadService('Local reference media')
    if (inputs.length > MAX_BATCH_REFERENCES) {
      throw new Error(`Platform reference upload supports at most ${MAX_BATCH_REFERENCES} files per batch.`)
    }
    const items = await Promise.all(inputs.map(prepareReferenceUpload))
    const targets = await this.#createUploadTargets(joinUrl(baseUrl, '/v1/provider-reference-uploads/batch'), items)
    if (targets.length !== inputs.length) throw passing('Platform reference upload response count does not match the request.')
    const sizes = items.map((item) => item.size_bytes)
    return runWithConcurrency(targets, referenceUploadConcurrency(sizes), async ({ uploadUrl, headers, readUrl }, index) => {
      if (!uploadUrl) throw passing('Platform reference upload response is missing upload_url.')
      await uploadToSignedUrl(uploadUrl, headers, inputs[index]!, sizes[index]!)
      return readUrl
    })
  }

  async #createUploadTargets(url: string, items: readonly object[]) {
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await this.#createUploadTargetsOnce(url, items)
      } catch (cause) {
        const isOwn = cause instanceof PlatformReferenceUploadError
        const error = isOwn ? cause : passing(`Platform TOS upload initialization request failed: ${describeFailure(cause)}`)
        if (!error.retryable || attempt === INIT_ATTEMPTS) throw error
        const retryDelayMs = INIT_RETRY_BASE_DELAY_MS * attempt
        const { message } = error
        console.warn(JSON.stringify({ event: 'create-upload-target-retry', attempt, referenceCount: items.length, message, retryDelayMs }))
        await pause(this.#deps, retryDelayMs)
      }
    }
  }

  async #createUploadTargetsOnce(url: string, items: readonly object[]) {
    const clientId = await getOrCreateClientId(this.#deps.userDataFolder)
    const headers = { Accept: 'application/json', 'Content-Type': 'application/json', 'X-Tovan-Client-Id': clientId }
    const timedOut = () => passing(`Platform TOS upload initialization timed out after ${INIT_TIMEOUT_MS / 1000} seconds.`)
    const request = { method: 'POST', headers, body: JSON.stringify({ items }) }
    const { ok, status, text } = await fetchWithTimeout(this.#deps.fetch, url, request, { timeoutMs: INIT_TIMEOUT_MS, timedOut })
    const body = toRecord(parseJsonOrNothing(text))
    if (!ok) {
      const told = readString(body, 'detail') ?? readString(body.detail, 'message') ?? readString(body, 'message')
      const message = told ?? `Platform reference upload initialization failed (HTTP ${status}).`
      throw new PlatformReferenceUploadError(message, { retryable: isRetryableHttpStatus(status) })
    }
    if (!Array.isArray(body.items)) throw passing('Platform reference upload response is missing items.')
    return body.items.map(readTarget)
  }
}

const passing = (message: string) => new PlatformReferenceUploadError(message, { retryable: true })

function readTarget(item: unknown, index: number) {
  if (!isRecord(item)) throw passing(`Platform reference upload response item ${index + 1} is invalid.`)
  const [uploadUrl, readUrl] = [readString(item, 'upload_url'), readString(item, 'read_url')]
  if (!readUrl) throw passing(`Platform reference upload response item ${index + 1} is missing read_url.`)
  return {
    uploadUrl: uploadUrl && normalizePublicUrl(uploadUrl, 'Platform reference upload URL'),
    readUrl: normalizePublicUrl(readUrl, 'Platform reference read URL'),
    headers: toRecord(item.upload_headers),
  }
}

async function prepareReferenceUpload(input: ReferenceUploadInput) {
  const { kind, mimeType, fileName } = input
  const size = 'data' in input ? input.data.length : (await stat(input.currentPath())).size
  if (size === 0) throw new Error(`Reference ${kind} ${fileName} was unexpectedly small.`)
  const limit = MAX_REFERENCE_UPLOAD_BYTES[kind]
  if (size > limit) throw referenceTooLarge({}, fileName, limit)
  return { content_type: mimeType, file_name: fileName, kind, sha256: await hashReference(input), size_bytes: size }
}

async function hashReference(input: ReferenceUploadInput): Promise<string> {
  if ('currentPath' in input && input.blobHash?.match(/^sha256:[\da-f]{64}$/)) return input.blobHash
  const hash = createHash('sha256')
  if ('data' in input) hash.update(input.data)
  else for await (const chunk of createReadStream(input.currentPath())) hash.update(chunk)
  return `sha256:${hash.digest('hex')}`
}

async function getOrCreateClientId(userDataFolder: string): Promise<string> {
  const path = join(userDataFolder, 'provider-reference-client-id')
  // Of two runs that begin at once, one writes the file and both read it.
  await writeFile(path, `${randomUUID()}\n`, { flag: 'wx', mode: 0o600 }).catch((error: unknown) => {
    if (toRecord(error).code !== 'EEXIST') throw error
  })
  const id = (await readFile(path, 'utf8')).trim()
  if (!/^[\w-]{8,128}$/.test(id)) throw new Error('Platform reference client ID is invalid.')
  return id
}
