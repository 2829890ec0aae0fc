import { serviceRefusalCode } from '#schema/generation/service-refusals'
import { isRecord, readString, toList, toRecord } from '#schema/record-reading'
import { readJsonResponse, withRequestId } from '../image-answer'
import { FinalProviderError, isRetryableHttpStatus, submissionUnknown } from '../provider-errors'
import { type ProviderAnswer, readRequestId, toWebAddress } from '../provider-http'
import { MAX_IMAGE_BYTES, MIN_RESULT_BYTES } from '../result-download'

export class SeedreamImageProviderError extends FinalProviderError {
  override name = 'SeedreamImageProviderError'
}

export function requireSeedreamUrl(url: string): string {
  if (toWebAddress(url)) return url
  throw new SeedreamImageProviderError('Seedream image URL must be an absolute http(s) URL without credentials.')
}

export function readSeedreamImageResult(answer: ProviderAnswer): { url: string } | { url?: undefined; data: Buffer } {
  const body = readJsonResponse(answer, () => new SeedreamImageProviderError('Seedream image response was not valid JSON.'))
  const { ok, status } = answer
  if (!ok) {
    const { error } = toRecord(body)
    const told = [readString(error, 'code'), readString(error, 'message') ?? readString(body, 'message')].filter(Boolean).join(': ')
    const message = told || `Seedream image HTTP ${status}`
    throw new SeedreamImageProviderError(withRequestId(message, readRequestId(answer)), {
      status,
      retryable: isRetryableHttpStatus(status),
      code: serviceRefusalCode(message),
    })
  }
  if (!isRecord(body)) throw new SeedreamImageProviderError('Seedream image response must be a JSON object.')
  throwToldError(body.error)
  const [first] = toList(body.data)
  if (first === undefined) throw submissionUnknown(SeedreamImageProviderError, 'Seedream image response did not include data[0].')
  if (!isRecord(first)) throw new SeedreamImageProviderError('Seedream image response data[0] must be an object.')
  throwToldError(first.error)
  const [url, base64] = [readString(first, 'url'), readString(first, 'b64_json')]
  if (url) return { url: requireSeedreamUrl(url) }
  if (!base64) throw new SeedreamImageProviderError('Seedream image response did not include a result URL or b64_json.')
  const data = Buffer.from(base64, 'base64')
  if (data.length < MIN_RESULT_BYTES) throw new SeedreamImageProviderError('Seedream output image was unexpectedly small.')
  if (data.length > MAX_IMAGE_BYTES) throw new SeedreamImageProviderError('Seedream output image exceeds 64 MB.')
  return { data }
}

function throwToldError(error: unknown): void {
  const message = [readString(error, 'code'), readString(error, 'message')].filter(Boolean).join(': ')
  if (message) throw new SeedreamImageProviderError(message, { code: serviceRefusalCode(message) })
}
