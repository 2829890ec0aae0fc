import { failureMessage } from '#schema/generation/technical-message'
import { readCloudAddress } from '../../cloud/cloud-config'
import { CLOUD_PATH } from '../../platform/page-server/own-addresses'
import type { PageHandler, PageResponse } from '../../platform/page-server/page-handler'

/** What the interface may ask without an account, and the parameters that go along. */
const ALLOWED: Readonly<Record<string, string[]>> = {
  '/health': [],
  '/health/redis': [],
  '/v1/client-banners/active': ['placement'],
}

const TIME_LIMIT_MS = 20_000

interface Options {
  /** Undefined or blank while there is no cloud service. Nothing is sent then. */
  address: string | undefined
  fetch: typeof fetch
}

/**
 * Passes requests of the interface on to the cloud service, which doesn't answer pages of other origins. Nothing of the
 * request goes along but its path and its known parameters.
 */
export function passCloudRequests({ address, fetch }: Options): PageHandler {
  const service = readCloudAddress(address)
  return async ({ url, method }) => {
    const { pathname, searchParams } = new URL(url)
    const path = pathname.slice(CLOUD_PATH.length - 1)
    const parameters = Object.hasOwn(ALLOWED, path) ? ALLOWED[path] : undefined
    if (!parameters || method !== 'GET') return answer(404, failure('NOT_FOUND', 'There is no such cloud request.'))
    if (!service) return answer(404, failure('CLOUD_NOT_CONFIGURED', 'This program knows no cloud service.'))
    const target = new URL(service + path)
    for (const name of parameters) if (searchParams.has(name)) target.searchParams.set(name, searchParams.get(name)!)
    try {
      const response = await fetch(target, { headers: { Accept: 'application/json' }, signal: AbortSignal.timeout(TIME_LIMIT_MS) })
      return answer(response.status, await response.text())
    } catch (error) {
      return answer(502, failure('CLOUD_NETWORK_ERROR', failureMessage(error)))
    }
  }
}

/** Never a document: the service must not be able to put a page of its own under the interface's origin. */
function answer(status: number, body: string): PageResponse {
  const headers = { 'Content-Type': 'application/json; charset=utf-8', 'X-Content-Type-Options': 'nosniff', 'Cache-Control': 'no-store' }
  return { status, headers, body: Buffer.from(body) }
}

const failure = (code: string, message: string) => JSON.stringify({ code, message })
