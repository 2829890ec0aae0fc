import { readApiErrorMessage, truncateMessage, withoutKey } from './provider-messages'

const PROBE_TIMEOUT_MS = 30_000

export interface ProviderAnswer {
  ok: boolean
  status: number
  body: string
}

export interface ProviderRequest {
  url: string
  /** Kept out of every message. */
  apiKey: string
  headers: Record<string, string>
  /** Sent as JSON with POST. */
  body?: object
}

/** The time limit also covers reading the answer. */
export async function fetchWithTimeout(send: typeof fetch, { url, apiKey, headers, body }: ProviderRequest): Promise<ProviderAnswer> {
  const signal = AbortSignal.timeout(PROBE_TIMEOUT_MS)
  try {
    const response = await send(url, { method: body ? 'POST' : 'GET', headers, body: body && JSON.stringify(body), signal })
    const text = await response.text()
    return { ok: response.ok, status: response.status, body: response.ok ? text : withoutKey(text, apiKey) }
  } catch (error) {
    // Node says only "fetch failed"; the reason is in the cause.
    const reasons =
      error instanceof Error ? [error, error.cause].filter((each) => each instanceof Error).map((each) => each.message) : [String(error)]
    throw new Error(signal.aborted ? 'BYOK provider request timed out.' : withoutKey(reasons.filter(Boolean).join(': '), apiKey))
  }
}

/** Reads a path with the key as bearer token. A refusal fails in the provider's words; `name` stands in where it has none. */
export async function getFromProvider(
  send: typeof fetch,
  { baseUrl, apiKey }: { baseUrl: string; apiKey: string },
  path: string,
  name: string,
  headers: Record<string, string> = {},
): Promise<string> {
  const url = `${baseUrl.replace(/\/$/, '')}${path}`
  const answer = await fetchWithTimeout(send, {
    url,
    apiKey,
    headers: { Accept: 'application/json', Authorization: `Bearer ${apiKey}`, ...headers },
  })
  return requireSuccess(answer, name)
}

export function requireSuccess({ ok, status, body }: ProviderAnswer, name: string): string {
  if (!ok) throw new Error(truncateMessage(readApiErrorMessage(body)) || `${name} HTTP ${status}`)
  return body
}
