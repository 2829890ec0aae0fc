import { request as ask } from 'node:http'
import type { PageHandler } from './page-handler'

/** Has a development server on this machine answer. */
export function passToServer(address: string): PageHandler {
  const { origin, host } = new URL(address)
  return ({ url, method, headers, body }) =>
    new Promise((resolve, reject) => {
      const { pathname, search } = new URL(url)
      const request = ask(origin + pathname + search, { method, headers: { ...headers, host } }, (response) => {
        resolve({ status: response.statusCode!, headers: response.headers as Record<string, string>, body: response })
      })
      request.on('error', reject)
      body.pipe(request)
    })
}
