import { expect, test, vi } from 'vitest'
import { openTestTools } from '../test-tools'

const openTools = (answer: () => Response) => {
  const fetch = vi.fn(async (_url: string | URL | Request) => answer())
  return { fetch, tools: openTestTools({ network: { fetch, resolveProxy: async () => 'PROXY web:1' } }) }
}

const redirectTo = (location: string) => new Response(null, { status: 302, headers: { location } })

test('a picture that is passed by its web address stays with the clip as one that is passed by its id', async () => {
  const answers = [redirectTo('/doors/1.png'), new Response('png', { headers: { 'content-type': 'image/png' } })]
  const { fetch, tools } = openTools(() => answers.shift()!)
  const { store, call, calls, createFilm, storeClip } = await tools
  const { projectId } = await createFilm()
  const order = async (request: object) => {
    const { id: taskId, canvasWindowId } = await call('submit_video_generation', { projectId, generateAudio: false, ...request })
    const ordered = await vi.waitUntil(() => calls.pop())
    ordered.succeed(await storeClip('red'))
    await expect.poll(() => call('get_generation_task', { taskId })).toMatchObject({ status: 'completed' })
    return { canvasWindowId, sent: ordered.request.referenceMedia?.map(({ blobHash }) => blobHash) }
  }
  const url = 'https://pictures.example/door.png'
  const first = await order({ prompt: 'At the door', referenceMedia: [{ url, mediaKind: 'image' }] })
  expect(first.sent).toEqual([expect.stringMatching(/^sha256:/)])
  expect(store.blobs.getAssetFile(first.sent![0]!)?.mimeType).toBe('image/png')
  expect((await order({ canvasWindowId: first.canvasWindowId })).sent).toEqual(first.sent)
  expect(fetch.mock.calls.flat()).toMatchObject([new URL(url), {}, new URL('https://pictures.example/doors/1.png'), {}])
})

test.each([
  ['https://pictures.example/door.png', () => new Response('', { status: 404 }), 'HTTP 404'],
  ['https://pictures.example/door', () => new Response('<html>', { headers: { 'content-type': 'text/html' } }), 'is no image'],
  ['https://192.168.1.1/door.png', () => new Response('png'), 'local network'],
  ['https://localhost./door.png', () => new Response('png'), 'local network'],
  ['https://pictures.example/moved.png', () => redirectTo('http://192.168.1.1/reboot'), '192.168.1.1 is an address of the local network'],
])('%s is refused before anything is ordered when it leads to no picture', async (url, answer, reason) => {
  const { call, calls, createFilm } = await openTools(answer).tools
  const { projectId } = await createFilm()
  const order = call('submit_video_generation', { projectId, prompt: 'At the door', referenceMedia: [{ url, mediaKind: 'image' }] })
  await expect(order).rejects.toThrow(reason)
  expect(calls).toEqual([])
})
