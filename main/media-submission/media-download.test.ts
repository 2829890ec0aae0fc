import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { gzipSync } from 'node:zlib'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { downloadWithNetworkSession, type MediaDownloadOptions } from './media-download'

const ANSWERS: Record<string, (response: ServerResponse) => unknown> = {
  '/clip': (response) => response.end('0123456789'),
  '/moved': (response) => response.writeHead(302, { location: '/clip' }).end(),
  '/packed': (response) => response.setHeader('content-encoding', 'gzip').end(gzipSync('0123456789')),
  '/gone': (response) => response.writeHead(404).end('Not here'),
  '/silent': (response) => response.flushHeaders(),
  '/endless': (response) => response.write('0123456789'),
  '/short': (response) => response.writeHead(200, { 'content-length': 20 }).write('0123456789', () => response.destroy()),
}
const server = createServer((request, response) => void ANSWERS[request.url!]!(response))
beforeAll(() => once(server.listen(0, '127.0.0.1'), 'listening'))
afterAll(() => server.close().closeAllConnections())

function download(path: string, options: Partial<MediaDownloadOptions> = {}) {
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`
  return downloadWithNetworkSession(url, { session: { fetch }, timeoutMs: 20_000, maxBytes: 100, ...options })
}

test.each([
  ['/moved', 200, '0123456789'],
  ['/packed', 200, '0123456789'],
  ['/gone', 404, ''],
])('%s gives %i', async (path, status, text) => {
  const { statusCode, data } = await download(path)
  expect([statusCode, data.toString()]).toEqual([status, text])
})

test.each<[string, Partial<MediaDownloadOptions>, string]>([
  ['/clip', { maxBytes: 5 }, 'exceeds 5 bytes'],
  ['/endless', { maxBytes: 5 }, 'exceeds 5 bytes'],
  ['/silent', { timeoutMs: 50 }, 'Media download stalled.'],
  ['/endless', { absoluteTimeoutMs: 50 }, 'deadline exceeded'],
  ['/endless', { slowWindowMs: 50, minBytesPerSecond: 1000 }, 'throughput too low'],
  ['/short', {}, 'ended before Content-Length'],
])('%s with %j fails: %s', async (path, options, message) => {
  await expect(download(path, options)).rejects.toThrow(message)
})

test('a download can be cancelled in its middle', async () => {
  const cancel = new AbortController()
  await expect(download('/endless', { signal: cancel.signal, onChunk: () => cancel.abort() })).rejects.toThrow('Media download canceled.')
})
