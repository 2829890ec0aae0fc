import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestWindow } from '../bridge/test-window'
import { PageClipboard } from './page-clipboard'

let studio: Awaited<ReturnType<typeof openTestWindow>>
let clipboard: PageClipboard

beforeAll(async () => {
  studio = await openTestWindow('')
  clipboard = new PageClipboard(() => studio.window)
})
afterAll(() => studio?.close())

const marker = '<meta name="copied-nodes" content="token-1">'

/** What another program would find. */
function onClipboard(type: string): Promise<string> {
  return studio.window.evaluate(`navigator.clipboard.read().then(async ([item]) => {
    if (!item.types.includes('${type}')) return ''
    const blob = await item.getType('${type}')
    if (!blob.type.startsWith('image/')) return blob.text()
    const { width, height } = await createImageBitmap(blob)
    return width + ' x ' + height
  })`)
}

const redPng = () =>
  sharp({ create: { width: 30, height: 20, channels: 3, background: 'red' } })
    .png()
    .toBuffer()

test('writes text, HTML and a picture together and reads the HTML with its marker element', async () => {
  await clipboard.write({ html: `${marker}雨 &amp; Neon`, text: '雨 & Neon', png: await redPng() })
  expect(await clipboard.readHtml()).toBe(`${marker}雨 &amp; Neon`)
  expect(await onClipboard('text/plain')).toBe('雨 & Neon')
  expect(await onClipboard('image/png')).toBe('30 x 20')
})

test('replaces what was copied before, and leaves embedded pictures out of the HTML that is read', async () => {
  await clipboard.write({ text: 'before' })
  const png = await redPng()
  const picture = (source: string) => `${marker}<img alt="" src="${source}">`
  const html = picture(`data:image/png;base64,${png.toString('base64')}`)
  await clipboard.write({ html, png })
  expect(await onClipboard('text/html')).toBe(html)
  expect(await onClipboard('text/plain')).toBe('')
  expect(await clipboard.readHtml()).toBe(picture(''))
})

test('a read between writes finds what was written before it, also while another program copies', async () => {
  const [, first] = await Promise.all([clipboard.write({ html: '<b>1</b>' }), clipboard.readHtml(), clipboard.write({ html: '<b>2</b>' })])
  expect(first).toBe('<b>1</b>')
  const [copied] = await Promise.all([clipboard.readHtml(), studio.window.evaluate('navigator.clipboard.writeText("other")')])
  expect(['<b>2</b>', '']).toContain(copied)
})

test('keeps the clipboard when the picture is none', async () => {
  await clipboard.write({ text: 'before' })
  await expect(clipboard.write({ html: '<b>lost</b>', png: new Uint8Array([1, 2, 3]) })).rejects.toThrow()
  expect(await onClipboard('text/plain')).toBe('before')
  await clipboard.write({ text: 'after' })
  expect(await clipboard.readHtml()).toBe('')
})
