/*
 * Checks copying and pasting along both ways a copy can take: through `window.tovan.system` where
 * that exists, and through `navigator.clipboard` otherwise. A token joins the two halves: a copy
 * puts it on the clipboard, and a paste reads it to learn which node was copied. The remaining
 * tests feed small pieces of HTML to the search for media and to the decision whether a key event
 * belongs to a field or to the canvas.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { CanvasClipboardImageInput, CanvasClipboardInput } from '#bridge/system'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { createCanvasClipboardMarkerHtml } from '#schema/canvas-clipboard'
import { readCurrentCanvasClipboardToken } from './canvas-clipboard-token'
import { blobToDataUrl } from './clipboard-image'
import { extractClipboardMediaUrl } from './extract-clipboard-media-url'
import { isCanvasEditableEvent } from './is-canvas-editable-event'
import { writeCanvasWindowToSystemClipboard } from './write-canvas-window'

/**
 * Two tokens, so that a test can tell an older copy from a newer one.
 */
const FIRST = 'canvas_clipboard_11111111'
const SECOND = 'canvas_clipboard_22222222'

afterEach(() => {
  // Reading and writing both look for `tovan` first, so one left behind would lead the browser
  // tests past `navigator.clipboard`.
  Reflect.deleteProperty(window, 'tovan')
  // Removes only the property that the fake has put on the object itself, and the browser's own
  // clipboard shows again. This needs the `configurable` flag set there.
  Reflect.deleteProperty(navigator, 'clipboard')
  document.body.replaceChildren()
})

/**
 * A JPEG, so that a PNG at the end proves a conversion. The unequal sides, 30 by 20, would also
 * give away a swap of width and height.
 */
async function jpegNode() {
  const canvas = new OffscreenCanvas(30, 20)
  canvas.getContext('2d')!.fillRect(0, 0, 30, 20)
  const imageUrl = await blobToDataUrl(await canvas.convertToBlob({ type: 'image/jpeg' }))
  return createSampleWindow({ id: 'image', type: 'image-generation', data: { imageUrl } })
}

/**
 * Decodes the picture as well as reading its type, so bytes that are no picture fail here whatever
 * their label says.
 */
async function sizeOf(png: Blob) {
  const { width, height } = await createImageBitmap(png)
  return { type: png.type, width, height }
}

/** A browser's clipboard in memory. */
function fakeBrowserClipboard() {
  const clipboard = {
    items: [] as ClipboardItem[],
    // As on a real clipboard, a write replaces everything that was there.
    write: async (items: ClipboardItem[]) => void (clipboard.items = items),
    read: async () => clipboard.items,
    textOf: async (type: string) => (await clipboard.items[0]!.getType(type)).text(),
  }
  Object.defineProperty(navigator, 'clipboard', { value: clipboard, configurable: true })
  return clipboard
}

test('the program gets the text of a text node, the picture of an image node as PNG, and only the token of others', async () => {
  const written: CanvasClipboardInput[] = []
  const pictures: CanvasClipboardImageInput[] = []
  const system = {
    writeCanvasClipboard: async (input: CanvasClipboardInput) => void written.push(input),
    // `push` returns the new length, so the answer is `true` from the first picture on.
    updateCanvasClipboardImage: async (input: CanvasClipboardImageInput) => pictures.push(input) > 0,
  }
  Object.assign(window, { tovan: { system } })
  // The `&` and `<` have to arrive unescaped, because the program is given plain text and not
  // HTML.
  const text = createSampleWindow({ id: 'text', data: { text: '雨 & <Neon>' } })
  for (const node of [text, await jpegNode(), createSampleWindow({ id: 'cut', type: 'composition' })])
    await writeCanvasWindowToSystemClipboard(node, FIRST)
  // Three nodes give three writes, of which only the first carries text. The image node's picture
  // follows in a call of its own, and the composition has neither.
  expect(written).toEqual([{ token: FIRST, text: '雨 & <Neon>' }, { token: FIRST }, { token: FIRST }])
  expect(pictures).toHaveLength(1)
  const png = new Blob([pictures[0]!.pngBytes as Uint8Array<ArrayBuffer>], { type: 'image/png' })
  expect(await sizeOf(png)).toEqual({ type: 'image/png', width: 30, height: 20 })
})

test('a clipboard that refuses fails no copy', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Refuses both directions: the copy has to end with a warning instead of an error, and the paste
  // has to find nothing.
  const refuse = () => Promise.reject(new Error('Invalid canvas clipboard text.'))
  Object.assign(window, { tovan: { system: { writeCanvasClipboard: refuse, readCanvasClipboardToken: refuse } } })
  await writeCanvasWindowToSystemClipboard(createSampleWindow({ id: 'text' }), FIRST)
  expect(await readCurrentCanvasClipboardToken()).toBeUndefined()
})

test('in a browser, a picture that comes late leaves the newer copy alone', async () => {
  const clipboard = fakeBrowserClipboard()
  const image = await jpegNode()
  // Loaded before `fetch` is replaced, so the held-back answer can still be a real one.
  const loaded = await fetch(String(image.data.imageUrl))
  let finishLoading = () => {}
  // Stays pending until `finishLoading` is called. Only the first `fetch` gets it; the copy at the
  // end of the test loads normally.
  const slow = new Promise<Response>((resolve) => (finishLoading = () => resolve(loaded)))
  const fetching = vi.spyOn(globalThis, 'fetch').mockReturnValueOnce(slow)
  const writing = writeCanvasWindowToSystemClipboard(image, FIRST)
  // The writer asks for the picture only after it has written the token, so from here on the first
  // copy is on the clipboard.
  await vi.waitFor(() => expect(fetching).toHaveBeenCalled())
  expect(await readCurrentCanvasClipboardToken()).toBe(FIRST)
  await writeCanvasWindowToSystemClipboard(createSampleWindow({ id: 'text', data: { text: 'a < b' } }), SECOND)
  // The picture of `FIRST` arrives when `SECOND` is already on the clipboard. The writer reads the
  // token again, finds that it is no longer its own and stops, so "a < b" stays.
  finishLoading()
  await writing
  expect(await clipboard.textOf('text/plain')).toBe('a < b')

  // With no copy in between, the second write goes through: the PNG, along with HTML that carries
  // both the token and the picture.
  await writeCanvasWindowToSystemClipboard(image, FIRST)
  expect(await sizeOf(await clipboard.items[0]!.getType('image/png'))).toMatchObject({ width: 30, height: 20 })
  expect(extractClipboardMediaUrl(await clipboard.textOf('text/html'))).toMatch(/^data:image\/png/)
  expect(await readCurrentCanvasClipboardToken()).toBe(FIRST)
  // HTML brought by the paste event goes first: the answer is `SECOND` although the clipboard
  // still holds `FIRST`.
  expect(await readCurrentCanvasClipboardToken(createCanvasClipboardMarkerHtml(SECOND))).toBe(SECOND)
})

// The first element with a `src` decides alone. The `img` with only an `alt` is passed over and
// the video's address is trimmed, its capitals kept; but `/local.png` ends the search with
// nothing, although a usable address follows.
test.each([
  { html: '  ', url: undefined },
  { html: '<p>Rain</p>', url: undefined },
  { html: '<p><img alt=""><video src=" HTTPS://example.com/a.mp4 "></video><img src="b.png"></p>', url: 'HTTPS://example.com/a.mp4' },
  { html: '<img src="/local.png"><img src="https://example.com/b.png">', url: undefined },
  { html: '<img src="javascript:alert(1)">', url: undefined },
])('media in $html', ({ html, url }) => {
  expect(extractClipboardMediaUrl(html)).toBe(url)
})

test('pasted HTML runs nothing', async () => {
  const ran = vi.fn()
  Object.assign(window, { pasted: ran })
  extractClipboardMediaUrl('<img src="data:," onerror="pasted()"><script>pasted()</script>')
  // Just as broken as the image in the HTML. Waiting until it has failed gives an `onerror` up
  // there the time to run.
  const later = Object.assign(new Image(), { src: 'data:,' })
  await expect(later.decode()).rejects.toThrow()
  expect(ran).not.toHaveBeenCalled()
})

// Text fields keep their keys, and so does an element that is editable only through its parent.
// Checkboxes and sliders are inputs too, but take no text and leave the keys to the canvas.
test.each([
  { html: '<input>', editable: true },
  { html: '<textarea></textarea>', editable: true },
  { html: '<div contenteditable><b tabindex="0">Rain</b></div>', editable: true },
  { html: '<button>Rain</button>', editable: false },
  { html: '<input type="checkbox">', editable: false },
  { html: '<input type="range">', editable: false },
  { html: '<div tabindex="0">Rain</div>', editable: false },
])('events in $html belong to it: $editable', ({ html, editable }) => {
  document.body.innerHTML = html
  const target = document.querySelector<HTMLElement>('b, input, textarea, button, [tabindex]')!
  const seen: boolean[] = []
  // Asks while the event is still on its way, because `composedPath()` is empty once the dispatch
  // is over.
  window.addEventListener('keydown', (event) => seen.push(isCanvasEditableEvent(event)), { once: true })
  target.focus()
  target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Delete', bubbles: true }))
  expect(seen).toEqual([editable])
})
