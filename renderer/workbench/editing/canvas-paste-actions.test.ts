import { expect, test, vi } from 'vitest'
import { fileNamed, provideImports } from '../../nodes/import/test-imports'
import { createTestEditor } from '../editor/test-editor'
import { findDroppedMediaUrl } from './fetch-dropped-image'
import { canvasImports } from '../../nodes/import/canvas-import-actions'

const ORIGIN = { x: 0, y: 0 }
const NOTHING = { files: [], html: '', uriList: '', plainText: '', downloadUrl: '' }

function openEditor(fetchWebImage = vi.fn(async (_url: string) => ({ mimeType: 'image/png', bytes: new Uint8Array() }))) {
  const imports = provideImports({ fetchWebImage })
  const editor = createTestEditor()
  const importFiles = vi.spyOn(canvasImports(editor), 'importFiles').mockResolvedValue()
  const importClipboardImage = vi.spyOn(canvasImports(editor), 'importClipboardImage').mockResolvedValue(true)
  return { ...imports, editor, fetchWebImage, importFiles, importClipboardImage }
}

function paste(data: Record<string, string>, target: Element = document.body) {
  const clipboardData = new DataTransfer()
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
  expect(importFiles.mock.calls).toEqual([[[files[0], files[2], files[4]], ORIGIN]])
  expect(importClipboardImage.mock.calls).toEqual([[files[1], ORIGIN]])
})

test('a picture of a web page is fetched by the program', async () => {
  const { editor, fetchWebImage, importClipboardImage, readNotices } = openEditor()
  await editor.importCanvasDrop({ ...NOTHING, html: '<img src="https://example.com/a.png">' }, ORIGIN)
  expect(fetchWebImage).toHaveBeenCalledWith('https://example.com/a.png')
  expect(importClipboardImage).toHaveBeenCalledOnce()
  fetchWebImage.mockRejectedValueOnce(new Error('No picture'))
  await editor.importCanvasDrop({ ...NOTHING, uriList: 'https://example.com/page' }, ORIGIN)
  await editor.importCanvasDrop({ ...NOTHING, plainText: 'Rain' }, ORIGIN)
  expect(new Set(readNotices())).toEqual(new Set(['The canvas can’t use this type of content.', 'This content could not be read.']))
})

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
  const seen: Promise<void>[] = []
  window.addEventListener('paste', (event) => seen.push(editor.handleNativePaste(event)))
  expect(paste({ 'text/plain': 'Rain' }, input).defaultPrevented).toBe(false)
  expect(paste({ 'text/plain': 'Rain' }).defaultPrevented).toBe(true)
  await Promise.all(seen)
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
  await editor.requestCanvasPaste(ORIGIN)
  const texts = editor.documentRef.current.windows.map(({ data }) => data.text)
  expect([texts, importClipboardImage.mock.calls.length]).toEqual(becomes === 'text' ? [[text, text], 0] : [[], 2])
})

test('earlier media are not brought back while a node is busy', async () => {
  const activateCanvasMediaVersion = vi.fn()
  provideImports({ activateCanvasMediaVersion })
  const editor = createTestEditor()
  const windowId = editor.createModuleWithData('image-generation', { status: 'queued' })!
  const restoring = editor.activateMediaVersion({ id: 'v', windowId, mediaKind: 'image', blobHash: 'b' })
  await expect(restoring).rejects.toThrow('Wait until it is ready')
  expect(activateCanvasMediaVersion).not.toHaveBeenCalled()
})
