/*
 * Renders thumbnails in a browser against a fake main process, and tells by the width of the
 * loaded images which picture was chosen: 320 for the poster, 160 for the first frame, 1 for the
 * preview that isn't stored. Calls counted on the fake show whether work was shared, put off or
 * dropped. Every test begins with `openVideo`, which has to come before rendering and takes its
 * bridge away when the test ends.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { TovanApi } from '#bridge/contract'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { CanStorePosters, MediaThumbnail, type MediaThumbnailProps } from '.'
import { newSource, paint, serveMedia } from './test-media'

const hashOf = (source: string) => source.replace('tovan://blob/', '')

/** A main process with a video, which can take its poster and its first frame. */
async function openVideo({ writable = true } = {}) {
  const [video, poster, first] = [newSource(), newSource(), newSource()]
  const queries = serveMedia({
    [poster]: { previews: { thumbnail: await paint(320, 180) } },
    [first]: { previews: { thumbnail: await paint(160, 90) } },
  })
  // The two extracting methods answer with the hash of a picture that `serveMedia` has, while
  // `getVideoPreview` hands over the bytes themselves.
  const localStore = {
    getLocalWorkspaceFolder: async () => ({ writable }),
    extractVideoPosterFrame: vi.fn(async () => ({ blobHash: hashOf(poster) })),
    extractVideoFrame: vi.fn(async () => ({ blobHash: hashOf(first) })),
    getVideoPreview: vi.fn(async () => ({ base64Data: PIXEL, mimeType: 'image/png', width: 1, height: 1 })),
  }
  Object.assign(window, { tovan: { localStore } as unknown as TovanApi })
  onTestFinished(() => void Reflect.deleteProperty(window, 'tovan'))
  return { videoBlobHash: hashOf(video), localStore, queries }
}

const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

const Video = (props: Partial<MediaThumbnailProps>) => <MediaThumbnail kind="video" alt="Shot 1" className="h-20 w-40" {...props} />

/**
 * Waits until there is an image and all of them have finished, then gives their widths. A broken
 * image counts as finished too, with a width of 0, so the widths still have to be compared.
 */
const widthsShown = () =>
  vi.waitUntil(() => {
    const images = [...document.querySelectorAll('img')]
    return images.length > 0 && images.every((image) => image.complete) && images.map((image) => image.naturalWidth)
  })

test('a poster is made once for all who show the video, and its first frame is another picture', async () => {
  const { videoBlobHash, localStore } = await openVideo()
  const screen = await render([0, 1].map((each) => <Video key={each} videoBlobHash={videoBlobHash} />))
  await vi.waitFor(async () => expect(await widthsShown()).toEqual([320, 320]))
  await screen.rerender(<Video videoBlobHash={videoBlobHash} posterFrame="first" />)
  // Asked repeatedly, because right after the change the finished image on the page can still be
  // the former one.
  await vi.waitFor(async () => expect(await widthsShown()).toEqual([160]))
  // Two thumbnails showed the poster, and one call served both.
  expect(localStore.extractVideoPosterFrame).toHaveBeenCalledExactlyOnceWith({ videoBlobHash })
  expect(localStore.extractVideoFrame).toHaveBeenCalledExactlyOnceWith({ videoBlobHash, frameIndex: 0 })
})

test('without a folder to write to, a frame is shown that nobody stores', async () => {
  const { videoBlobHash, localStore } = await openVideo({ writable: false })
  // The context decides whether the component tries to store a poster, so it is set here beside
  // the folder's answer.
  await render(
    <CanStorePosters value={false}>
      <Video videoBlobHash={videoBlobHash} posterFrame="first" />
    </CanStorePosters>,
  )
  expect(await widthsShown()).toEqual([1])
  expect(localStore.getVideoPreview).toHaveBeenCalledExactlyOnceWith({ videoBlobHash, frame: 'first' })
  expect(localStore.extractVideoFrame).not.toHaveBeenCalled()
})

// One is a hash that nothing serves, the other a data address without any image data. Both have to
// end at the video's own poster, which is 320 wide.
test.for([
  { name: 'a stored one', poster: createTovanAssetUrl(`sha256:${'f'.repeat(64)}`) },
  { name: 'one from elsewhere', poster: 'data:image/png,' },
])('a poster that can not be shown is replaced: $name', async ({ poster }) => {
  const { videoBlobHash } = await openVideo()
  await render(<Video videoBlobHash={videoBlobHash} poster={poster} />)
  await vi.waitFor(async () => expect(await widthsShown()).toEqual([320]))
})

test('pictures load only near the visible part of their list', async () => {
  const { videoBlobHash, localStore, queries } = await openVideo()
  const picture = newSource()
  const screen = await render(
    <div data-testid="list" className="h-40 w-80 overflow-auto">
      <div className="h-[600px]" />
      <Video videoBlobHash={videoBlobHash} />
      <MediaThumbnail kind="image" alt="Shot 2" src={picture} className="h-20" />
      <div className="h-[600px]" />
    </div>,
  )
  const list = screen.getByTestId('list').element()
  // The idle time in which posters are asked for has passed by then.
  await new Promise((resolve) => requestIdleCallback(() => requestIdleCallback(resolve)))
  // The visible part ends at 160 px and the video begins at 600, so it is 440 px away and nothing
  // may be asked for yet.
  expect(localStore.extractVideoPosterFrame).not.toHaveBeenCalled()
  expect(queries).toEqual([])
  // 200 px above the first of them.
  list.scrollTop = 240
  // The visible part now ends at 240 + 160 = 400 px, which is near enough for the video at 600.
  await vi.waitFor(() => expect(localStore.extractVideoPosterFrame).toHaveBeenCalledOnce())
})

test('a video that is gone before its turn costs nothing', async () => {
  const { videoBlobHash, localStore } = await openVideo()
  const other = hashOf(newSource())
  // Is replaced once the first extraction begins, and then ends that extraction with an error.
  // Until then the first video keeps its turn.
  let finish = () => {}
  localStore.extractVideoPosterFrame.mockImplementationOnce(
    () => new Promise((_, reject) => (finish = () => reject(new Error('Unreadable')))),
  )
  const screen = await render([other, videoBlobHash].map((hash) => <Video key={hash} videoBlobHash={hash} />))
  await vi.waitFor(() => expect(localStore.extractVideoPosterFrame).toHaveBeenCalledOnce())
  // Gives the second video the idle time in which it asks for its poster, so that it is waiting
  // when it is removed.
  await new Promise((resolve) => requestIdleCallback(resolve))
  // The same key keeps the first thumbnail mounted, and only the waiting one goes.
  await screen.rerender(<Video key={other} videoBlobHash={other} />)
  finish()
  await new Promise((resolve) => requestIdleCallback(() => requestIdleCallback(resolve)))
  // The one call is that of the first video. It would be two if the removed one had still got its
  // turn.
  expect(localStore.extractVideoPosterFrame).toHaveBeenCalledOnce()
})
