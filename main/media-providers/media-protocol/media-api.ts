import { resolveMediaApiBaseUrl } from '#schema/generation/media-api-address'
import { serviceRefusalCode } from '#schema/generation/service-refusals'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import { parseJsonOrNothing, readApiErrorMessage, truncateMessage } from '../../provider-keys/provider-messages'
import { BAD_GATEWAY, MediaProviderError, type ProviderFailureFacts } from '../provider-errors'
import { type Fetch, fetchWithTimeout, jsonHeaders, MB, placeOrder, toWebAddress } from '../provider-http'

export interface MediaApiConfig {
  baseUrl: string
  apiKey: string
}

const DEFAULT_TIMEOUT_MS = 30_000

/** Where the service's words tell nothing. Waiting helps with none of these but the last. */
const REFUSAL_CODES: Readonly<Record<number, string>> = {
  400: 'GENERATION_INPUT_REJECTED',
  401: 'PROVIDER_AUTH_FAILED',
  402: 'PROVIDER_QUOTA_EXHAUSTED',
  403: 'PROVIDER_AUTH_FAILED',
  413: 'GENERATION_INPUT_REJECTED',
  422: 'GENERATION_INPUT_REJECTED',
  429: 'PROVIDER_RATE_LIMITED',
}

/** A GET without a body, else an order, which costs money. The key follows no redirect. */
export async function mediaJson(
  fetch: Fetch,
  config: MediaApiConfig,
  path: string,
  body?: JsonRecord | FormData,
  timeoutMs = DEFAULT_TIMEOUT_MS,
  maxBytes = (body ? 96 : 8) * MB,
): Promise<JsonRecord> {
  const url = resolveMediaUrl(config, path)
  const content =
    body === undefined || body instanceof FormData
      ? { headers: { Authorization: `Bearer ${config.apiKey}` }, body }
      : { headers: jsonHeaders(config.apiKey), body: JSON.stringify(body) }
  const limits = { timeoutMs, isDeadline: true, timedOut: () => new Error('Timed out.'), maxBytes, tooLarge }
  const exchange = [fetch, url, { method: body ? 'POST' : 'GET', redirect: 'error', ...content }, limits] as const
  const answer = await (body ? placeOrder(MediaProviderError, ...exchange) : fetchWithTimeout(...exchange)).catch((error: unknown) =>
    Promise.reject(error instanceof MediaProviderError ? error : toMediaApiError(error)),
  )
  if (!answer.ok) throw mediaHttpError(answer.status, { status: answer.status }, answer.text)
  if (answer.text === '') throw new Error('[PROVIDER_UNAVAILABLE] Empty media API response.')
  const value = parseJsonOrNothing(answer.text)
  if (value === undefined)
    throw new MediaProviderError('[PROVIDER_UNAVAILABLE] Invalid media API JSON response.', {
      code: 'PROVIDER_UNAVAILABLE',
      status: BAD_GATEWAY,
    })
  return toRecord(value)
}

/** Ids in a path come from the service or from a stored document, and mustn't lead the key out of the base address. */
export function resolveMediaUrl({ baseUrl }: MediaApiConfig, path: string): string {
  const base = resolveMediaApiBaseUrl(baseUrl)
  const { href } = new URL(path.replace(/^\//, ''), base)
  if (!toWebAddress(base) || !href.startsWith(new URL('.', base).href)) throw new Error('[PROVIDER_CONFIG_MISSING] Invalid media API URL.')
  return href
}

export function mediaHttpError(status: number, facts: ProviderFailureFacts, answer = ''): MediaProviderError {
  const code = facts.code ?? serviceRefusalCode(answer) ?? REFUSAL_CODES[status] ?? 'PROVIDER_UNAVAILABLE'
  const reason = answer && truncateMessage(readApiErrorMessage(answer))
  return new MediaProviderError(`[${code}] Media API HTTP ${status}.${reason && ` ${reason}`}`, { ...facts, code })
}

export function toMediaApiError(cause: unknown): Error {
  if (cause instanceof Error && /^\[(?:PROVIDER|GENERATION)_/.test(cause.message)) return cause
  if (cause instanceof Error && cause.message.startsWith('Generated media download exceeds')) return tooLarge()
  return new Error('[PROVIDER_UNAVAILABLE] Media API request interrupted. A submitted task must be recovered before retrying.', { cause })
}

function tooLarge(): Error {
  return new Error('[PROVIDER_UNAVAILABLE] Media response is too large.')
}
