/*
 * Sends JSON requests to one base address and turns the answers into values or an ApiError. The
 * short methods all lead to request, which builds the address, fetches the token, joins an equal
 * GET that is still running or else calls fetch, and passes the response to readAnswer. The only
 * state that changes is the map of running GETs, and an entry leaves it as soon as its request
 * settles, so nothing is cached.
 */
import { ApiError } from './api-error'

interface ApiClientSettings {
  baseURL: string
  getAuthToken?: () => string | null | undefined | Promise<string | null | undefined>
  defaultHeaders?: HeadersInit
}

export interface ApiRequestOptions extends Omit<RequestInit, 'method' | 'body'> {
  /** Those without a value are left out. */
  params?: Readonly<Record<string, string | number | boolean | null | undefined>>
}

/** A small JSON client. It has no time limit and never tries again. */
export class ApiClient {
  readonly #settings: ApiClientSettings
  /** Equal questions that are asked while one waits share its answer. */
  readonly #pending = new Map<string, Promise<unknown>>()

  constructor(settings: ApiClientSettings) {
    this.#settings = settings
  }

  /**
   * These are arrow functions held in fields, so they keep their client even when passed on as
   * bare functions.
   */
  get = <Answer>(endpoint: string, options?: ApiRequestOptions) => this.request<Answer>('GET', endpoint, undefined, options)
  delete = <Answer>(endpoint: string, options?: ApiRequestOptions) => this.request<Answer>('DELETE', endpoint, undefined, options)
  post = <Answer>(endpoint: string, body?: unknown, options?: ApiRequestOptions) => this.request<Answer>('POST', endpoint, body, options)
  patch = <Answer>(endpoint: string, body?: unknown, options?: ApiRequestOptions) => this.request<Answer>('PATCH', endpoint, body, options)
  put = <Answer>(endpoint: string, body?: unknown, options?: ApiRequestOptions) => this.request<Answer>('PUT', endpoint, body, options)

  async request<Answer>(method: string, endpoint: string, body?: unknown, options: ApiRequestOptions = {}): Promise<Answer> {
    const { params, headers: ownHeaders, ...rest } = options
    const url = this.#buildUrl(endpoint, params)
    const token = await this.#settings.getAuthToken?.()
    // The token is part of the key, so an answer fetched under one login is never shared with a
    // question under another.
    const key = `${method}:${url}:${token ?? ''}`
    // From here until the new request is put into the map nothing is awaited, so two equal GETs
    // can't both find it empty. An await in between would break the sharing.
    const pending = method === 'GET' ? this.#pending.get(key) : undefined
    if (pending) return pending as Promise<Answer>

    const headers = new Headers(this.#settings.defaultHeaders)
    // Later values replace earlier ones whatever their case: first the defaults, then the caller's
    // headers, and last the token, which wins over an Authorization header of the caller.
    new Headers(ownHeaders).forEach((value, name) => headers.set(name, value))
    if (token) headers.set('Authorization', `Bearer ${token}`)
    // For a form the browser sets the content type itself, with the boundary that separates the
    // parts. Setting it by hand would lose that boundary.
    const isForm = body instanceof FormData
    if (body !== undefined && !isForm) headers.set('Content-Type', 'application/json')
    const request: RequestInit = { ...rest, method, headers }
    if (body !== undefined) request.body = isForm ? body : JSON.stringify(body)

    const answer = fetch(url, request).then(readAnswer)
    if (method === 'GET') {
      this.#pending.set(key, answer)
      const forget = () => void this.#pending.delete(key)
      // Clears the entry after a failure too, so the next question gets a new try. Handling both
      // outcomes here also keeps this side branch from raising an unhandled rejection; the caller
      // still gets the error through the answer itself.
      answer.then(forget, forget)
    }
    return answer as Promise<Answer>
  }

  /**
   * Joins base and endpoint with one slash: '/api/' and 'banners' give '/api/banners'. Zero, false
   * and empty text are kept as parameters.
   */
  #buildUrl(endpoint: string, params: ApiRequestOptions['params'] = {}): string {
    const path = endpoint.startsWith('/') ? endpoint : `/${endpoint}`
    const url = new URL(this.#settings.baseURL.replace(/\/$/, '') + path)
    for (const [name, value] of Object.entries(params)) {
      if (value !== undefined && value !== null) url.searchParams.set(name, String(value))
    }
    return url.href
  }
}

async function readAnswer(response: Response): Promise<unknown> {
  // The body is read before the status is looked at, so that an error can carry what the service
  // said.
  const body = parseBody(await response.text())
  if (!response.ok) throw new ApiError({ status: response.status, statusText: response.statusText, body })
  return body
}

/**
 * Text that isn't JSON is returned as it is, for successful answers too, so a caller may get a
 * string where it expected an object.
 */
function parseBody(text: string): unknown {
  if (!text) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}
