import { abortable } from './abortable'

type Route = 'system' | 'direct'
type Phase = 'access' | 'catalog' | 'status' | 'submit'

interface Deps extends Record<Route, typeof fetch> {
  mode?: () => Route | 'auto'
  /** How long a read waits for its first route before the other is tried too. */
  hedgeMs?: number
}

interface Exchange {
  input: Parameters<typeof fetch>[0]
  init: RequestInit | undefined
  origin: string
  phase: Phase
  signal: AbortSignal | undefined
}

export const ACCESS_TIMEOUT_MS = 8000
export const READ_TIMEOUT_MS = 15_000
const PREFERENCE_MS = 60_000

const REQUESTS: [Phase, method: string, path: RegExp][] = [
  ['access', 'GET', /\/v1\/assistant\/access$/],
  ['catalog', 'GET', /\/v1\/assistant\/models$/],
  ['status', 'GET', /\/v1\/assistant\/requests\/[^/]+$/],
  ['submit', 'POST', /\/v1\/assistant\/chat\/completions$/],
]

export function assistantUrl(baseUrl: string, path = ''): string {
  return `${baseUrl.replace(/\/$/, '')}/v1/assistant${path}`
}

/** Carries the assistant's requests to the cloud. Reads are raced through the proxy and past it; what costs money is sent once. */
export function createAssistantCloudFetch(deps: Deps): typeof fetch {
  const { mode = () => 'auto', hedgeMs = 1000 } = deps
  let preferred: { origin: string; route: Route; expiresAt: number } | undefined

  async function submit({ input, init, origin, phase, signal }: Exchange, route: Route): Promise<Response> {
    const log = startLog(phase, route)
    try {
      const response = await abortable(deps[route](input, { ...init, signal, redirect: 'error' }), signal)
      log({ status: response.status })
      return response
    } catch (error) {
      if (!signal?.aborted && preferred?.origin === origin && preferred.route === route) preferred = undefined
      log({ failure: signal?.aborted ? 'aborted' : 'network' })
      throw error
    }
  }

  /** The whole body, so that the race is decided on whole answers. */
  async function readOn(route: Route, { input, init, origin, phase }: Exchange, signal: AbortSignal): Promise<Response> {
    const log = startLog(phase, route)
    try {
      const response = await deps[route](input, { ...init, signal, redirect: 'error' })
      const text = await response.text()
      signal.throwIfAborted()
      const { status, headers, ok } = response
      log({ status, retryable: isRetryable(response) })
      if (ok) preferred = { origin, route, expiresAt: Date.now() + PREFERENCE_MS }
      return new Response(text || null, { status, headers })
    } catch (error) {
      if (!signal.aborted) log({ failure: 'network' })
      throw error
    }
  }

  async function read(exchange: Exchange, routes: Route[]): Promise<Response> {
    const done = new AbortController()
    const timeout = setTimeout(
      () => done.abort(new DOMException('The cloud did not answer in time.', 'TimeoutError')),
      exchange.phase === 'access' ? ACCESS_TIMEOUT_MS : READ_TIMEOUT_MS,
    ).unref()
    const signal = exchange.signal ? AbortSignal.any([done.signal, exchange.signal]) : done.signal
    try {
      const attempts = routes.map((route) => () => readOn(route, exchange, signal))
      return await abortable(firstAnswer(attempts, hedgeMs, signal), signal)
    } finally {
      clearTimeout(timeout)
      done.abort()
    }
  }

  return async (input, init) => {
    const exchange = classify(input, init)
    exchange.signal?.throwIfAborted()
    const chosen = mode()
    const remembered = preferred?.origin === exchange.origin && Date.now() < preferred.expiresAt ? preferred.route : 'system'
    const first = chosen === 'auto' ? remembered : chosen
    if (exchange.phase === 'submit') return submit(exchange, first)
    return read(exchange, chosen === 'auto' ? [first, first === 'system' ? 'direct' : 'system'] : [first])
  }
}

function classify(input: Exchange['input'], init: Exchange['init']): Exchange {
  const request = input instanceof Request ? input : undefined
  const { origin, pathname } = new URL(input instanceof Request ? input.url : input)
  const asked = (init?.method ?? request?.method ?? 'GET').toUpperCase()
  const [phase] = REQUESTS.find(([, method, path]) => method === asked && path.test(pathname)) ?? []
  if (!phase) throw new Error('ASSISTANT_CLOUD_ROUTE_INVALID')
  return { input, init, origin, phase, signal: init?.signal ?? request?.signal }
}

/** Starts the next attempt when one fails or is slow. When all have failed, a response counts for more than an error. */
function firstAnswer(attempts: (() => Promise<Response>)[], hedgeMs: number, signal: AbortSignal): Promise<Response> {
  return new Promise((resolve, reject) => {
    let running = 0
    let lastResponse: Response | undefined
    const fail = (error?: unknown) => {
      running--
      startNext()
      if (running > 0) return
      if (lastResponse) resolve(lastResponse)
      else reject(error)
    }
    const answer = (response: Response) => {
      if (!isRetryable(response)) return resolve(response)
      lastResponse = response
      fail()
    }
    function startNext() {
      const attempt = attempts.shift()
      if (!attempt || signal.aborted) return
      running++
      attempt().then(answer, fail)
    }
    startNext()
    const hedge = setTimeout(startNext, hedgeMs).unref()
    signal.addEventListener('abort', () => clearTimeout(hedge))
  })
}

function isRetryable({ status }: Response): boolean {
  return status === 408 || status === 429 || status >= 500
}

function startLog(phase: Phase, route: Route): (outcome: object) => void {
  const startedAt = Date.now()
  return (outcome) =>
    console.info('[TovanStudio][assistant-cloud-route]', JSON.stringify({ phase, route, ...outcome, elapsedMs: Date.now() - startedAt }))
}
