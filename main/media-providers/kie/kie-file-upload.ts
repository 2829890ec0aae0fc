import { randomUUID } from 'node:crypto'
import { openAsBlob } from 'node:fs'
import { isOfficialKieUrl, isSameOrigin } from '#schema/generation/media-api-address'
import type { MediaProviderConfig } from '#schema/generation/provider-configs'
import { extensionFromMimeType } from '#schema/media-types'
import { readString, toRecord } from '#schema/record-reading'
import { runWithConcurrency } from '#schema/run-with-concurrency'
import { parseJsonOrNothing, truncateMessage } from '../../provider-keys/provider-messages'
import { FinalProviderError, isRetryableHttpStatus } from '../provider-errors'
import { type Fetch, fetchWithTimeout, joinUrl, toWebAddress } from '../provider-http'
import type { ReferenceUploader, ReferenceUploadInput } from '../references/reference-upload'
import { UPLOAD_TIMEOUT_MS } from '../references/signed-upload'

const KIE_FILE_HOST = 'https://kieai.redpandaai.co'

/**
 * Kie's free file upload, for a key of Kie's own. A gateway that offers it too is named in KIE_UPLOAD_BASE_URL, which counts
 * only on the gateway's own origin: no key goes to another service than the one it was saved for.
 */
export function kieFileUpload(fetch: Fetch, { apiKey, baseUrl }: MediaProviderConfig): ReferenceUploader | undefined {
  const gateway = process.env.KIE_UPLOAD_BASE_URL?.trim() ?? ''
  const host = isOfficialKieUrl(baseUrl) ? KIE_FILE_HOST : isSameOrigin(gateway, baseUrl) && gateway
  if (!host) return undefined
  const url = joinUrl(host, '/api/file-stream-upload')
  return { uploadReferences: (inputs) => runWithConcurrency(inputs, 4, (input) => uploadFile(fetch, url, apiKey, input)) }
}

async function uploadFile(fetch: Fetch, url: string, apiKey: string, input: ReferenceUploadInput): Promise<string> {
  const type = input.mimeType
  // A repeated name overwrites the file that a running task may be reading.
  const fileName = randomUUID() + extensionFromMimeType(type)
  const body = new FormData()
  body.append('file', 'data' in input ? new Blob([input.data], { type }) : await openAsBlob(input.currentPath(), { type }), fileName)
  body.append('uploadPath', `tovan/${input.kind}`)
  body.append('fileName', fileName)
  const timedOut = () => new FinalProviderError('KIE file upload timed out.', { retryable: true })
  const request = { method: 'POST', headers: { Authorization: `Bearer ${apiKey}` }, body }
  const answer = await fetchWithTimeout(fetch, url, request, { timeoutMs: UPLOAD_TIMEOUT_MS, timedOut })
  const result = toRecord(parseJsonOrNothing(answer.text))
  const status = answer.ok ? Number(result.code ?? 200) : answer.status
  if (status !== 200 || result.success === false) {
    const message = `KIE file upload failed (HTTP ${status}): ${truncateMessage(readString(result, 'msg') ?? answer.text)}`
    const code = status === 401 || status === 403 ? 'PROVIDER_AUTH_FAILED' : undefined
    throw new FinalProviderError(message, { status, code, retryable: isRetryableHttpStatus(status) })
  }
  const address = toWebAddress(readString(result.data, 'downloadUrl', 'fileUrl'))
  if (!address) throw new FinalProviderError('KIE file upload did not return a reference URL.')
  return address
}
