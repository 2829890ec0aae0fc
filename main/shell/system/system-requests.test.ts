import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { parseScriptSpreadsheet } from '#schema/scripts/spreadsheets/storyboard-spreadsheet'
import { SCRIPT_SPREADSHEET_FIELDS } from '#schema/production/spreadsheet-source'
import type { RequestsOf } from '#bridge/contract'
import { Requests } from '../../platform/bridge/requests'
import { openTestWindow } from '../../platform/bridge/test-window'
import { PageClipboard } from '../../platform/clipboard'
import { ScriptedDialogs } from '../../platform/dialogs'
import { registerSystemIpc } from './index'

let studio: Awaited<ReturnType<typeof openTestWindow>>
let folder: string
const openExternal = vi.fn()

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'system-requests-'))
  studio = await openTestWindow('')
})
afterAll(async () => {
  await studio?.close()
  rmSync(folder, { recursive: true, force: true })
})
beforeEach(() => openExternal.mockReset())

function system({ locale = 'en-US', resourcesFolder = resolve('resources'), dialogs = new ScriptedDialogs() } = {}) {
  const requests = new Requests()
  const clipboard = new PageClipboard(() => studio.window)
  const services = { info: { locale, resourcesFolder }, windows: studio.windows, clipboard, dialogs, openExternal }
  registerSystemIpc({ handle: (namespace, handlers) => requests.add(namespace, handlers) }, services)
  const sender = { window: studio.window, send: () => {}, isListening: () => true }
  return new Proxy({} as { [Name in keyof RequestsOf<'system'>]: (...args: unknown[]) => Promise<unknown> }, {
    get:
      (_, name) =>
      (...args: unknown[]) =>
        requests.answer(`system.${String(name)}`, args, sender, true),
  })
}

const [first, second] = ['canvas_clipboard_11111111aaaaaaaa', 'canvas_clipboard_22222222bbbbbbbb']
const plainText = () => studio.window.evaluate<string>('navigator.clipboard.readText()')
const picture = async () =>
  new Uint8Array(
    await sharp({ create: { width: 30, height: 20, channels: 3, background: 'red' } })
      .png()
      .toBuffer(),
  )

test('a copied node is recognised, and its picture comes only while nothing else was copied', async () => {
  const { writeCanvasClipboard, updateCanvasClipboardImage, readCanvasClipboardToken } = system()
  const pngBytes = await picture()
  await writeCanvasClipboard({ token: first, text: '雨 <b>&' })
  expect([await readCanvasClipboardToken(), await plainText()]).toEqual([first, '雨 <b>&'])
  expect(await updateCanvasClipboardImage({ token: first, pngBytes })).toBe(true)
  expect([await readCanvasClipboardToken(), await plainText()]).toEqual([first, ''])

  // The second copy comes while the picture of the first one is on its way.
  const late = [updateCanvasClipboardImage({ token: first, pngBytes }), writeCanvasClipboard({ token: second, text: 'next' })]
  await Promise.all([...late, updateCanvasClipboardImage({ token: first, pngBytes }).then((added) => expect(added).toBe(false))])
  expect([await readCanvasClipboardToken(), await plainText()]).toEqual([second, 'next'])

  await expect(updateCanvasClipboardImage({ token: second, pngBytes: new Uint8Array([1, 2]) })).rejects.toThrow(
    'Canvas clipboard image is invalid.',
  )
  await studio.window.evaluate(`navigator.clipboard.writeText('other')`)
  expect(await updateCanvasClipboardImage({ token: second, pngBytes })).toBe(false)
  expect([await readCanvasClipboardToken(), await plainText()]).toEqual([null, 'other'])
})

const refusals: { request: keyof RequestsOf<'system'>; inputs: unknown[]; message: string }[] = [
  { request: 'writeCanvasClipboard', inputs: [undefined, 'text'], message: 'Invalid canvas clipboard input.' },
  { request: 'writeCanvasClipboard', inputs: [{}, { token: 'x"><script>' }], message: 'Invalid canvas clipboard token.' },
  { request: 'writeCanvasClipboard', inputs: [{ token: first, text: 7 }], message: 'Invalid canvas clipboard text.' },
  { request: 'updateCanvasClipboardImage', inputs: [null], message: 'Invalid canvas clipboard image input.' },
  {
    request: 'updateCanvasClipboardImage',
    inputs: [{ token: first }, { token: first, pngBytes: new Uint8Array() }],
    message: 'Invalid canvas clipboard image bytes.',
  },
  ...['openExternalUrl' as const, 'openInAppBrowser' as const].map((request) => ({
    request,
    inputs: [
      7,
      'example.com',
      'http://example.com',
      'file:///etc/passwd',
      'https://mei:key@example.com/',
      `https://example.com/${'a'.repeat(4077)}`,
    ],
    message: 'External URL must be a valid HTTPS address.',
  })),
]
test.each(refusals)('$request says "$message"', async ({ request, inputs, message }) => {
  for (const input of inputs) await expect(system()[request](input)).rejects.toThrow(message)
  expect(openExternal).not.toHaveBeenCalled()
})

test('a link opens in its normal form', async () => {
  await system().openExternalUrl('HTTPS://Example.com/雨')
  await system().openExternalUrl(`https://example.com/${'a'.repeat(4076)}`)
  expect(openExternal.mock.calls.map(([url]) => url.slice(0, 30))).toEqual([
    'https://example.com/%E9%9B%A8',
    'https://example.com/aaaaaaaaaa',
  ])
})

test.each([
  { locale: 'en-GB', fileName: 'TovanStudio-standard-storyboard-template.xlsx' },
  { locale: 'zh-TW', fileName: 'TovanStudio标准分镜模板.xlsx' },
  { locale: 'ja', fileName: 'TovanStudio標準絵コンテテンプレート.xlsx' },
])('the storyboard template for $locale has a column for every field of the import', async ({ locale, fileName }) => {
  const dialogs = new ScriptedDialogs()
  const { saveStoryboardTemplate } = system({ locale, dialogs })
  const path = join(folder, fileName)
  dialogs.answers.push(path, null)
  expect(await saveStoryboardTemplate()).toEqual({ status: 'saved' })
  const { suggestedMapping, dataRowCount } = parseScriptSpreadsheet({ bytes: readFileSync(path), fileName }).preview
  expect([Object.keys(suggestedMapping).toSorted(), dataRowCount]).toEqual([SCRIPT_SPREADSHEET_FIELDS.toSorted(), 0])
  expect(await saveStoryboardTemplate()).toEqual({ status: 'canceled' })
})

test('a program without its template says so before it asks for a place', async () => {
  await expect(system({ resourcesFolder: folder }).saveStoryboardTemplate()).rejects.toThrow(
    'The bundled storyboard template is unavailable.',
  )
})
