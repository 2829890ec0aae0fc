import { createHash, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'

const MAX_BODY_BYTES = 32 * 1024 * 1024

export class BodyTooLargeError extends Error {
  constructor() {
    super('Body too large')
  }
}

/** Whether a request comes from a program of this machine, and not from a web page that was made to call its address. */
export function isTrustedMcpHttpRequest({ headers, method, url = '/' }: IncomingMessage, issuerAddress: string): boolean {
  const issuer = new URL(issuerAddress)
  const site = headers['sec-fetch-site']
  return (
    headers.host?.toLowerCase() === issuer.host &&
    (headers.origin === undefined || headers.origin === issuer.origin) &&
    (method === 'GET' || (site !== 'cross-site' && site !== 'same-site')) &&
    url.startsWith('/') &&
    !url.startsWith('//')
  )
}

/** The time that it takes says nothing about how much of the token was right. */
export function isSameToken(given: string, expected: string): boolean {
  const hash = (token: string) => createHash('sha256').update(token).digest()
  return timingSafeEqual(hash(given), hash(expected))
}

export async function readRawBody(request: IncomingMessage, maxBytes = MAX_BODY_BYTES): Promise<string> {
  const chunks: Buffer[] = []
  let size = 0
  // Leaving the loop destroys the request.
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > maxBytes) throw new BodyTooLargeError()
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString('utf8')
}

/** Nothing for an empty body. */
export async function readJsonBody(request: IncomingMessage, maxBytes?: number): Promise<unknown> {
  const text = (await readRawBody(request, maxBytes)).trim()
  return text === '' ? undefined : JSON.parse(text)
}

export function respondJson(response: ServerResponse, status: number, value: unknown, headers?: OutgoingHttpHeaders): void {
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8', ...headers }).end(JSON.stringify(value))
}

export function respondError(response: ServerResponse, status: number, code: number, message: string, headers?: OutgoingHttpHeaders): void {
  respondJson(response, status, { jsonrpc: '2.0', error: { code, message }, id: null }, { 'content-type': 'application/json', ...headers })
}
