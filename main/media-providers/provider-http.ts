import { setTimeout as sleep } from 'node:timers/promises'
import { provesNothingTaken } from '#schema/generation/service-refusals'
import { pauseBeforeRepeating } from '../platform/rate-limits'
import { truncateMessage, withoutKey } from '../provider-keys/provider-messages'
import { type ProviderErrorKind, submissionFailure, submissionUnknown } from './provider-errors'

export const MB = 1024 * 1024
export const USER_AGENT = 'TovanStudio/0.1'

export type Fetch = typeof globalThis.fetch

export interface RequestLimits {
  /** The longest time without a sign of life, before the answer and within it. */
  timeoutMs: number
  /** The time counts for the whole exchange instead. */
  isDeadline?: boolean
  timedOut(): Error
  /** An answer can hold an image as Base64. */
  maxBytes?: number
  tooLarge?(): Error
}

export interface ProviderAnswer {
  ok: boolean
  status: number
  headers: Headers
  text: string
}

/**
 * The request that costs money. Gives what the provider has answered, which is a JSON object or a refusal that proves that nothing
 * was taken. Everything else leaves that open, and fails as unclear.
 */
export async function placeOrder(Kind: ProviderErrorKind, ...request: Parameters<typeof fetchWithTimeout>): Promise<ProviderAnswer> {
  const answer = await fetchWithTimeout(...request).catch((error: unknown) => {
    throw submissionFailure(Kind, error)
  })
  const { ok, status } = answer
  const text = answer.text.trim()
  if (ok ? text.startsWith('{') && text.endsWith('}') : provesNothingTaken(answer)) return answer
  throw submissionUnknown(Kind, `HTTP ${status}. ${truncateMessage(text)}`)
}

/** One request and its whole answer. Network failures pass as they are. An order that came too soon is placed again. */
export async function fetchWithTimeout(fetch: Fetch, url: string, init: RequestInit, limits: RequestLimits): Promise<ProviderAnswer> {
  for (let repeats = 0; ; repeats += 1) {
    const answer = await fetchOnce(fetch, url, init, limits)
    const pause = init.method === 'POST' ? pauseBeforeRepeating(answer, repeats) : undefined
    if (pause === undefined) return answer
    await sleep(pause)
  }
}

async function fetchOnce(fetch: Fetch, url: string, init: RequestInit, limits: RequestLimits): Promise<ProviderAnswer> {
  const request = new AbortController()
  const timer = setTimeout(() => request.abort(limits.timedOut()), limits.timeoutMs)
  const renew = () => limits.isDeadline || timer.refresh()
  try {
    const { ok, status, headers, body } = await fetch(url, { ...init, signal: request.signal })
    renew()
    const chunks: Uint8Array[] = []
    let size = 0
    for await (const chunk of body ?? []) {
      renew()
      size += chunk.length
      if (size > (limits.maxBytes ?? 96 * MB)) throw (limits.tooLarge ?? tooLarge)()
      chunks.push(chunk)
    }
    const text = Buffer.concat(chunks).toString()
    const apiKey = new Headers(init.headers).get('Authorization')?.replace('Bearer ', '') ?? ''
    return { ok, status, headers, text: ok ? text : withoutKey(text, apiKey) }
  } catch (error) {
    throw request.signal.aborted ? request.signal.reason : error
  } finally {
    clearTimeout(timer)
  }
}

const tooLarge = () => Object.assign(new Error("The provider's answer is too large."), { code: 'PROVIDER_RESPONSE_INVALID' })

export function joinUrl(baseUrl: string, path: string): string {
  return baseUrl.replace(/\/$/, '') + path
}

export function jsonHeaders(apiKey: string): Record<string, string> {
  return { Accept: 'application/json', Authorization: `Bearer ${apiKey}`, 'Content-Type': 'application/json' }
}

export function readRequestId({ headers }: ProviderAnswer): string | undefined {
  return headers.get('x-request-id')?.trim() || undefined
}

/** The canonical text of an absolute http or https address without a login. */
export function toWebAddress(text: string | undefined): string | undefined {
  const trimmed = text?.trim() ?? ''
  if (!URL.canParse(trimmed)) return undefined
  const { protocol, username, password, href } = new URL(trimmed)
  return /^https?:$/.test(protocol) && !username && !password ? href : undefined
}
