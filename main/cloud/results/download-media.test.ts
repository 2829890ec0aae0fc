import { expect, onTestFinished, test, vi } from 'vitest'
import type { NetworkSession } from '../../platform/network'
import { downloadCloudMedia } from './download-media'
import { MediaRoutes } from './media-routes'

const ADDRESS = new URL('https://storage.example/clip')

/** Sends "AB" of four bytes and breaks off. */
function cutAnswer(etag: string) {
  const chunks = [Buffer.from('AB')]
  const body = new ReadableStream({ pull: (stream) => (chunks[0] ? stream.enqueue(chunks.pop()) : stream.error(new Error('Cut'))) })
  return new Response(body, { headers: { etag, 'content-length': '4' } })
}
const rest = (etag: string, range = '2-3/4') => new Response('CD', { status: 206, headers: { etag, 'content-range': `bytes ${range}` } })
const whole = () => new Response('wxyz')

test.for([
  { name: 'goes on under a strong tag', answers: [cutAnswer('"1"'), rest('"1"')], ranges: [null, 'bytes=2-'], bytes: 'ABCD' },
  { name: 'starts over under a weak tag', answers: [cutAnswer('W/"1"'), whole()], ranges: [null, null], bytes: 'wxyz' },
  { name: 'starts over when the whole is sent', answers: [cutAnswer('"1"'), whole()], ranges: [null, 'bytes=2-'], bytes: 'wxyz' },
  {
    name: 'refuses the rest of another body',
    answers: [cutAnswer('"1"'), rest('"2"'), whole()],
    ranges: [null, 'bytes=2-', null],
    bytes: 'wxyz',
  },
  {
    name: 'refuses another length',
    answers: [cutAnswer('"1"'), rest('"1"', '2-4/5'), whole()],
    ranges: [null, 'bytes=2-', null],
    bytes: 'wxyz',
  },
])('a download that was cut $name', async ({ answers, ranges, bytes }) => {
  const log = vi.spyOn(console, 'info').mockImplementation(() => {})
  onTestFinished(() => log.mockRestore())
  const asked: (string | null)[] = []
  const session = {
    fetch: async (_url: string, { headers }: RequestInit) => answers[asked.push(new Headers(headers).get('range')) - 1],
  } as unknown as NetworkSession
  let received = ''
  const file = {
    get sizeBytes() {
      return received.length
    },
    append: async (chunk: Uint8Array) => void (received += Buffer.from(chunk).toString()),
    clear: async () => void (received = ''),
  }
  const routes = new MediaRoutes({ getMediaDownloadSessions: () => ({ direct: session, system: session }) })
  await downloadCloudMedia(ADDRESS, { routes, proxyMode: 'direct', file, maxBytes: 100, timeoutMs: 20_000 })
  expect([asked, received]).toEqual([ranges, bytes])
})

test('behind a proxy the way that answers is tried first, and remembered', async () => {
  const direct = { fetch: vi.fn<() => Promise<Response>>(async () => whole()) } as unknown as NetworkSession
  const system = { fetch: () => Promise.reject(new Error('Blocked')), resolveProxy: async () => 'PROXY a:1' } as unknown as NetworkSession
  const routes = new MediaRoutes({ getMediaDownloadSessions: () => ({ direct, system }) })
  for (const _time of [1, 2]) expect(await routes.choose(ADDRESS, 'auto', new AbortController().signal)).toEqual([direct, system])
  expect(direct.fetch).toHaveBeenCalledOnce()
})
