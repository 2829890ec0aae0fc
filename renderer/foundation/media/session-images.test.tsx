/*
 * Shows images in a browser against a replaced fetch and checks which size appears, what is
 * requested, and what happens when a source changes or goes. The picture cache is shared by the
 * whole module, so tests of stored media take a fresh address, and serveMedia clears the cache
 * when they end. The helpers find an image by its alt text.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { type ImageDetail, ImageWithFallback, hasSessionImageSource } from '.'
import { I18nProvider } from '../texts/i18n'
import { clearSessionMediaCache } from './clear-session-media-cache'
import { newSource, paint, serveMedia } from './test-media'

const show = (source: string, sourceDetail: ImageDetail, names = ['Picture']) =>
  render(
    names.map((name) => <ImageWithFallback key={name} alt={name} src={source} sourceDetail={sourceDetail} />),
    { wrapper: I18nProvider },
  )

const shown = (alt = 'Picture') => document.querySelector<HTMLImageElement>(`img[alt="${alt}"]`)

/**
 * Any size ends the wait, so a smaller copy that stands in is reported too.
 */
const sizeShown = () => vi.waitUntil(() => shown()?.complete && `${shown()?.naturalWidth} × ${shown()?.naturalHeight}`)
const warning = () => vi.waitFor(() => expect(document.querySelector('.lucide-triangle-alert')).toBeVisible())

test('a preview on disk is read once for all who show it', async () => {
  const source = newSource()
  const queries = serveMedia({ [source]: { previews: { thumbnail: await paint(384, 288) } } })
  const screen = await show(source, 'thumbnail', ['Picture', 'Copy'])
  expect(await sizeShown()).toBe('384 × 288')
  // Equal object URLs mean that both images use one cache entry.
  expect(shown('Copy')?.src).toBe(shown()?.src)
  await screen.unmount()
  expect(hasSessionImageSource(source)).toBe(true)
  await show(source, 'thumbnail')
  // Not awaited: the copy kept after the unmount has to be there at the first render.
  expect(shown()?.src).toMatch(/^blob:/)
  expect(queries).toEqual(['preview=thumbnail&cacheOnly=1'])
})

// The cacheOnly request gets a 404, so the whole file is fetched. For the photo, 384 / 4000 =
// 0.096 turns 3000 into 288; 300 × 200 is within 384; the last is larger but kept for its type.
test.for([
  { name: 'a photo is made smaller', file: paint(4000, 3000), size: '384 × 288', type: 'image/webp' },
  { name: 'a small picture stays as it is', file: paint(300, 200), size: '300 × 200', type: 'image/png' },
  {
    name: 'an animation stays as it is',
    file: paint(800, 600).then((file) => file.slice(0, file.size, 'image/gif')),
    size: '800 × 600',
    type: 'image/gif',
  },
])('without a preview on disk, $name', async ({ file, size, type }) => {
  const source = newSource()
  serveMedia({ [source]: { file: await file } })
  await show(source, 'thumbnail')
  expect(await sizeShown()).toBe(size)
  expect((await (await fetch(shown()!.src)).blob()).type).toBe(type)
})

test('another size of the same picture stands in until the wanted one is there', async () => {
  const source = newSource()
  const previews = { thumbnail: await paint(384, 216), preview: await paint(1024, 576) }
  serveMedia({ [source]: { previews } })
  const screen = await show(source, 'thumbnail')
  expect(await sizeShown()).toBe('384 × 216')
  await screen.rerender(<ImageWithFallback key="Picture" alt="Picture" src={source} sourceDetail="preview" />)
  expect(shown()?.src).toMatch(/^blob:/)
  await vi.waitFor(async () => expect(await sizeShown()).toBe('1024 × 576'))
})

test('originals that are left before they have come keep no other picture from showing', async () => {
  // As a browser does once the source of an image is taken away while it loads.
  vi.spyOn(HTMLImageElement.prototype, 'decode').mockImplementation(function (this: HTMLImageElement) {
    // Originals never finish decoding here, while object URLs of copies do at once.
    return this.src.startsWith('tovan:') ? new Promise(() => {}) : Promise.resolve()
  })
  onTestFinished(() => void vi.restoreAllMocks())
  // Three are left, one more than the 2 that the decoding lane is made with.
  const [next, ...left] = Array.from({ length: 4 }, newSource) as [string, ...string[]]
  const preview = await paint(1024, 576)
  serveMedia({ [next]: { file: await paint(300, 200) }, ...Object.fromEntries(left.map((source) => [source, { previews: { preview } }])) })
  for (const source of left) {
    const screen = await show(source, 'preview')
    // The copy has to be there first: without one, awaitOriginal reports ready at once and decodes
    // nothing.
    await sizeShown()
    await screen.rerender(<ImageWithFallback key="Picture" alt="Picture" src={source} sourceDetail="original" />)
    await screen.unmount()
  }
  await show(next, 'preview')
  expect(await sizeShown()).toBe('300 × 200')
})

test('what is shown after a change of the account is read again', async () => {
  const source = newSource()
  const media = { [source]: { previews: { thumbnail: await paint(384, 216) } } }
  serveMedia(media)
  const screen = await show(source, 'thumbnail')
  await sizeShown()
  // Removed before the cache is cleared, so that the new request finds neither a preview nor a
  // file.
  delete media[source]
  clearSessionMediaCache()
  await expect.element(screen.getByRole('img', { name: 'Picture' })).toHaveClass('media-placeholder')
  await warning()
})

test('addresses of elsewhere are shown as they are, and a broken one gives way to the next', async () => {
  const picture = URL.createObjectURL(await paint(30, 20))
  // Not a stored address, so the element gets it directly and fails to load it.
  const screen = await show('data:,', 'thumbnail')
  await warning()
  await screen.rerender(<ImageWithFallback key="Picture" alt="Picture" src={picture} sourceDetail="thumbnail" />)
  expect(shown()?.src).toBe(picture)
  URL.revokeObjectURL(picture)
})
