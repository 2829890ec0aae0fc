import { expect, onTestFinished, test, vi } from 'vitest'
import type { NetworkSession } from '../../platform/network'
import { type Delivery, downloadGeneratedTaskAsset } from './deliver-asset'
import { downloadCloudMedia, Transfer } from './download-media'
import { MediaRoutes } from './media-routes'

const ADDRESS = new URL('https://storage.example/clip')

/** Sends "AB" of four bytes and breaks off. */
function cutAnswer(etag: string) {
  const chunks = [Buffer.from('AB')]
  const body = new ReadableStream({ pull: (stream) => (chunks[0] ? stream.enqueue(chunks.pop()) : stream.error(new Error('Cut'))) })
  return new Response(body, { headers: { etag, 'content-length': '4' } })
}
const rest = (etag: string, range = '2-3/4') =>
  new Response(Buffer.from('CD'), { status: 206, headers: { etag, 'content-range': `bytes ${range}` } })
const whole = () => new Response('wxyz')

/** A storage that gives these answers in turn, and a file for what it sends. */
function openStorage(answers: Response[], onRequest = () => {}) {
  const log = vi.spyOn(console, 'info').mockImplementation(() => {})
  onTestFinished(() => log.mockRestore())
  const asked: (string | null)[] = []
  const session = {
    async fetch(_url: string, { headers }: RequestInit) {
      onRequest()
      return answers[asked.push(new Headers(headers).get('range')) - 1]
    },
  } as unknown as NetworkSession
  const file = {
    text: '',
    get sizeBytes() {
      return file.text.length
    },
    append: async (chunk: Uint8Array) => void (file.text += Buffer.from(chunk).toString()),
    clear: async () => void (file.text = ''),
  }
  return { asked, file, routes: new MediaRoutes({ getMediaDownloadSessions: () => ({ direct: session, system: session }) }) }
}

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
  const { asked, file, routes } = openStorage(answers)
  await downloadCloudMedia(ADDRESS, { routes, proxyMode: 'direct', transfer: new Transfer(file, 100) })
  expect([asked, file.text]).toEqual([ranges, bytes])
})

test('on a slow line a result arrives past its address and past ten minutes, and nothing is fetched twice', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const answers = [cutAnswer('"1"'), new Response(null, { status: 403 }), rest('"1"')]
  const { asked, file, routes } = openStorage(answers, () => vi.setSystemTime(Date.now() + 6 * 60_000))
  const client = {
    config: { baseUrl: 'https://cloud.example', proxyMode: 'direct', degradedPollIntervalMs: 30_000 },
    requestJson: async () => ({ url: `${ADDRESS.href}?signature=${asked.length}` }),
    pause: async (ms: number) => vi.setSystemTime(Date.now() + ms),
  }
  const asset = { assetId: 'asset_1', sizeBytes: 4, sha256: null }
  await downloadGeneratedTaskAsset({ client, routes, file, asset, kind: 'video', taskId: 'gentask_1', emit() {} } as unknown as Delivery)
  expect([asked, file.text]).toEqual([[null, 'bytes=2-', 'bytes=2-'], 'ABCD'])
})

test('behind a proxy the way that answers is tried first, and remembered', async () => {
  const direct = { fetch: vi.fn<() => Promise<Response>>(async () => whole()) } as unknown as NetworkSession
  const system = { fetch: () => Promise.reject(new Error('Blocked')), resolveProxy: async () => 'PROXY a:1' } as unknown as NetworkSession
  const routes = new MediaRoutes({ getMediaDownloadSessions: () => ({ direct, system }) })
  for (const _time of [1, 2]) expect(await routes.choose(ADDRESS, 'auto')).toEqual([direct, system])
  expect(direct.fetch).toHaveBeenCalledOnce()
})
