import { expect, onTestFinished, test, vi } from 'vitest'
import { rectsIntersect } from '#schema/canvas/canvas-bounds'
import { fileNamed, IMPORTED_AT, provideImports } from '../../nodes/import/test-imports'
import { createTestEditor, type TestEditor } from '../editor/test-editor'
import { getCanvasFileInput } from '../files/canvas-file-picker'
import { findDroppedMediaUrl } from './fetch-dropped-image'
import { canvasImports } from '../../nodes/import/canvas-import-actions'

const ORIGIN = { x: 0, y: 0 }
/**
 * The middle of the canvas that openCanvas sets up. With the viewport at 0, 0 and zoom 1, screen
 * and canvas coordinates are the same, so the point can be compared with node positions directly.
 */
const MIDDLE = { x: 500, y: 400 }
/**
 * Spread into each drop, so that a test names only the part it is about.
 */
const NOTHING = { files: [], html: '', uriList: '', plainText: '', downloadUrl: '' }

/**
 * The spies replace methods on the very object that the editor's actions look up, so no import
 * really runs. importClipboardImage answers true, which means that a node was made, and ends the
 * search for other content.
 */
function openEditor(fetchWebImage = vi.fn(async (_url: string) => ({ mimeType: 'image/png', bytes: new Uint8Array() }))) {
  const imports = provideImports({ fetchWebImage })
  const editor = createTestEditor()
  const importFiles = vi.spyOn(canvasImports(editor), 'importFiles').mockResolvedValue()
  const importClipboardImage = vi.spyOn(canvasImports(editor), 'importClipboardImage').mockResolvedValue(true)
  return { ...imports, editor, fetchWebImage, importFiles, importClipboardImage }
}

/** An editor whose canvas is 1,000 by 800 pixels large, with the pointer in its middle. Whoever is asked for a file chooses one. */
function openCanvas() {
  const asset = {
    kind: 'image',
    mimeType: 'image/png',
    sizeBytes: 1,
    fileName: 'a',
    filePath: '/a',
    previewUrl: null,
    createdAt: IMPORTED_AT,
  }
  provideImports({ storeGeneratedAsset: async () => ({ ...asset, blobHash: 'pasted' }) })
  const editor = createTestEditor({ viewport: { x: 0, y: 0, zoom: 1 } })
  const container = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => container.remove())
  // Fixed at the top left corner, so that pointer positions in the window need no offset.
  container.style.cssText = 'position: fixed; top: 0; left: 0; width: 1000px; height: 800px'
  editor.containerRef.current = container
  editor.rememberCanvasPointer(MIDDLE)
  const input = getCanvasFileInput()
  // No file dialog can be answered in a test. The click instead sets the input's files and fires
  // the change event, as a browser does after a choice.
  const choosing = vi.spyOn(input, 'click').mockImplementation(() => {
    input.files = transferOf(fileNamed('a.png')).files
    input.dispatchEvent(new Event('change'))
  })
  onTestFinished(() => choosing.mockRestore())
  return editor
}

/**
 * A FileList can't be constructed directly, but a DataTransfer provides one.
 */
function transferOf(...files: File[]) {
  const transfer = new DataTransfer()
  for (const file of files) transfer.items.add(file)
  return transfer
}

/**
 * Makes a real PNG of 300 by 200 pixels rather than an empty file with an image type. The context
 * is requested although nothing is drawn, since a browser may refuse to convert a canvas that has
 * none.
 */
async function drawPicture() {
  const canvas = new OffscreenCanvas(300, 200)
  canvas.getContext('2d')
  return new File([await canvas.convertToBlob()], 'pasted.png', { type: 'image/png' })
}

/**
 * The event has to be cancelable, or defaultPrevented would stay false whatever the handler does.
 * Dispatching is synchronous, so the returned event already shows whether a listener claimed it.
 */
function paste(data: Record<string, string>, target: Element = document.body, clipboardData = new DataTransfer()) {
  for (const [type, text] of Object.entries(data)) clipboardData.setData(type, text)
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  target.dispatchEvent(event)
  return event
}

test('of a drop, all files of the disk and the first picture without one are imported', async () => {
  const { editor, importFiles, importClipboardImage } = openEditor()
  const names = ['a.png', 'pasted-1', 'b.pdf', 'pasted-2', 'folder']
  const files = names.map((name) => fileNamed(name, name.startsWith('pasted') ? 'image/png' : ''))
  await editor.importCanvasDrop({ ...NOTHING, files, html: '<img src="https://example.com/a.png">' }, ORIGIN)
  // The three files that aren't named "pasted" go in with one call. Of the two pasted pictures
  // only the first is taken, and the address in the HTML is ignored because files were found.
  expect(importFiles.mock.calls).toEqual([[[files[0], files[2], files[4]], ORIGIN]])
  expect(importClipboardImage.mock.calls).toEqual([[files[1], ORIGIN]])
})

test('a picture of a web page is fetched by the program', async () => {
  const { editor, fetchWebImage, importClipboardImage, readNotices } = openEditor()
  await editor.importCanvasDrop({ ...NOTHING, html: '<img src="https://example.com/a.png">' }, ORIGIN)
  expect(fetchWebImage).toHaveBeenCalledWith('https://example.com/a.png')
  expect(importClipboardImage).toHaveBeenCalledOnce()
  // Only the next fetch fails, which gives the notice about unreadable content. The drop of plain
  // text after it holds neither file nor address and gives the other notice. Comparing sets leaves
  // order and repetition out of it.
  fetchWebImage.mockRejectedValueOnce(new Error('No picture'))
  await editor.importCanvasDrop({ ...NOTHING, uriList: 'https://example.com/page' }, ORIGIN)
  await editor.importCanvasDrop({ ...NOTHING, plainText: 'Rain' }, ORIGIN)
  expect(new Set(readNotices())).toEqual(new Set(['The canvas can’t use this type of content.', 'This content could not be read.']))
})

// The rows cover, in turn, a list whose comment and blank line are skipped and whose entry is
// trimmed, a download entry whose address contains a colon itself, HTML winning over a list, and a
// download entry without the two colons it needs.
test.each([
  { uriList: '# Pictures\r\n\r\n https://a/b.png \r\nhttps://a/c.png', url: 'https://a/b.png' },
  { downloadUrl: 'image/png:b.png: https://a/b.png', url: 'https://a/b.png' },
  { html: '<img src="https://a/a.png">', uriList: 'https://a/b.png', url: 'https://a/a.png' },
  { downloadUrl: 'image/png', url: undefined },
])('the address in $html$uriList$downloadUrl', ({ html = '', uriList = '', downloadUrl = '', url }) => {
  expect(findDroppedMediaUrl({ html, uriList, downloadUrl })).toBe(url)
})

test('a paste in a text field is its own, and any other one belongs to the canvas', async () => {
  const { editor } = openEditor()
  document.body.innerHTML = '<input>'
  const input = document.querySelector('input')!
  // A listener's promise can't be awaited through the event, so each one is collected here and
  // awaited before the document is read.
  const seen: Promise<void>[] = []
  window.addEventListener('paste', (event) => seen.push(editor.handleNativePaste(event)))
  expect(paste({ 'text/plain': 'Rain' }, input).defaultPrevented).toBe(false)
  expect(paste({ 'text/plain': 'Rain' }).defaultPrevented).toBe(true)
  await Promise.all(seen)
  // Exactly one node: the paste into the input has left none.
  expect(editor.documentRef.current.windows).toMatchObject([{ type: 'text-editor', data: { text: 'Rain' } }])
})

test('a story is pasted into the selected text while that is empty, and beside it from then on', async () => {
  const { editor } = openEditor()
  const story = editor.createModuleWithData('text-editor', {}, ORIGIN)!
  const texts = () => editor.documentRef.current.windows.map(({ id, data }) => [id === story, data.text])
  for (const text of ['Rain fell.', 'It stopped.']) {
    editor.selectWindow(story)
    await editor.handleNativePaste(paste({ 'text/plain': text }, document.createElement('div')))
  }
  expect(texts()).toEqual([
    [true, 'Rain fell.'],
    [false, 'It stopped.'],
  ])
  editor.undo()
  editor.undo()
  // The first undo removes the second node, the next one only the text in the first. Filling an
  // empty node is thus a step apart from creating it.
  expect(texts()).toEqual([[true, undefined]])
})

test.each([
  { copied: 'a chapter with a picture in it', html: '<p>Rain fell.</p><img src="https://a/b.png">', text: 'Rain fell.', becomes: 'text' },
  { copied: 'a picture with its address', html: '<img src="https://a/b.png">', text: 'https://a/b.png', becomes: 'picture' },
])('$copied is pasted as a $becomes', async ({ html, text, becomes }) => {
  const { editor, importClipboardImage } = openEditor()
  const item = new ClipboardItem({ 'text/html': new Blob([html]), 'text/plain': new Blob([text]) })
  vi.spyOn(navigator.clipboard, 'read').mockResolvedValue([item])
  vi.spyOn(navigator.clipboard, 'readText').mockResolvedValue(text)
  await editor.handleNativePaste(paste({ 'text/html': html, 'text/plain': text }, document.createElement('div')))
  // The same content comes in twice, once through the paste event and once by reading the
  // clipboard. Both ways have to decide alike, hence two texts or two picture imports.
  await editor.requestCanvasPaste(ORIGIN)
  const texts = editor.documentRef.current.windows.map(({ data }) => data.text)
  expect([texts, importClipboardImage.mock.calls.length]).toEqual(becomes === 'text' ? [[text, text], 0] : [[], 2])
})

/**
 * An element outside the page: events on it don't reach listeners on the window, so the paste is
 * handled only by the direct call.
 */
const elsewhere = () => document.createElement('div')

test.each<{ what: string; bring: (editor: TestEditor) => Promise<void> }>([
  { what: 'an uploaded file', bring: (editor) => editor.requestCanvasUpload() },
  { what: 'a pasted file', bring: (editor) => editor.handleNativePaste(paste({}, elsewhere(), transferOf(fileNamed('a.png')))) },
  { what: 'a pasted picture', bring: async (editor) => editor.handleNativePaste(paste({}, elsewhere(), transferOf(await drawPicture()))) },
  { what: 'a pasted text', bring: (editor) => editor.handleNativePaste(paste({ 'text/plain': 'Rain' }, elsewhere())) },
])('$what lies where it is wanted, and the next ones beside it', async ({ bring }) => {
  const editor = openCanvas()
  await bring(editor)
  // The second one is on its way when the third comes.
  await Promise.all([bring(editor), bring(editor)])
  const { windows } = editor.documentRef.current
  expect(windows).toHaveLength(3)
  // An upload goes to the centre of the canvas and a paste to the pointer, which are the same
  // point here.
  expect(windows[0]).toMatchObject(MIDDLE)
  // Compares each node with all others and collects those that overlap.
  expect(windows.flatMap((window) => windows.filter((other) => other !== window && rectsIntersect(window, other)))).toEqual([])
})

test('what is brought to a point that the user has chosen lies there, whatever is there already', async () => {
  const editor = openCanvas()
  // With no clipboard items to import, the paste falls through to the plain text.
  vi.spyOn(navigator.clipboard, 'read').mockResolvedValue([])
  vi.spyOn(navigator.clipboard, 'readText').mockResolvedValue('Rain')
  const point = { x: 100, y: 200 }
  await editor.importCanvasDrop({ ...NOTHING, files: [fileNamed('a.png')] }, point)
  await editor.requestCanvasUpload(point)
  await editor.requestCanvasPaste(point)
  // All three share one point, because a position that is passed in doesn't ask for stepping
  // aside.
  expect(editor.documentRef.current.windows).toMatchObject([point, point, point])
})

test('earlier media are not brought back while a node is busy', async () => {
  const activateCanvasMediaVersion = vi.fn()
  provideImports({ activateCanvasMediaVersion })
  const editor = createTestEditor()
  const windowId = editor.createModuleWithData('image-generation', { status: 'queued' })!
  // A queued node counts as busy. The request has to be rejected before the store hears of it, or
  // the stored choice would change without the node.
  const restoring = editor.activateMediaVersion({ id: 'v', windowId, mediaKind: 'image', blobHash: 'b' })
  await expect(restoring).rejects.toThrow('Wait until it is ready')
  expect(activateCanvasMediaVersion).not.toHaveBeenCalled()
})
