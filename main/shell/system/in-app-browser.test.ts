import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { InterfaceServer } from '../../platform/page-server/interface-server'
import type { AppWindow } from '../../platform/windows/app-window'
import { AppWindows } from '../../platform/windows/app-windows'
import { openTestDisplay } from '../../platform/windows/test-display'
import { openInAppBrowser } from './in-app-browser'

/** As strict as sites get with scripts that add something to them. */
const HEADERS = {
  'Content-Type': 'text/html',
  'Content-Security-Policy': "default-src 'none'; require-trusted-types-for 'script'",
}
const PAGE = `<!doctype html><title>Site</title><a id="next" href="/next">Next</a><a id="beside" target="_blank" href="https://beside.invalid/">Beside</a>`

const site = createServer((request, response) => {
  if (request.url === '/missing') response.destroy()
  else response.writeHead(200, HEADERS).end(PAGE)
})
const own = new InterfaceServer(async () => ({ status: 404, headers: {} }))
const folder = mkdtempSync(join(tmpdir(), 'in-app-browser-'))
const windows = new AppWindows({ profileFolder: join(folder, 'profile'), own })
let closeDisplay: () => void
let parent: AppWindow
let home: string

beforeAll(async () => {
  closeDisplay = await openTestDisplay()
  await Promise.all([own.start(), new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))])
  home = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  parent = await windows.open({ width: 800, height: 600, title: 'Studio', backgroundColor: '#0f1014' })
})
afterAll(async () => {
  await windows.close()
  site.closeAllConnections()
  await Promise.all([own.close(), new Promise((resolve) => site.close(resolve))])
  closeDisplay()
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

/** Opens a page of the site, which counts as safe although it has no certificate. */
async function open(path: string): Promise<AppWindow> {
  const openWebPage: AppWindows['openWebPage'] = (look, { mayNavigate }) =>
    windows.openWebPage(look, { mayNavigate: (url) => url.startsWith(home) || mayNavigate(url) })
  await openInAppBrowser(home + path, { windows: { openWebPage }, locale: 'en-US', parent })
  return windows.all().at(-1)!
}

/** Presses a button of the toolbar, which only the accessibility tree shows from outside. */
async function press(window: AppWindow, name: string): Promise<void> {
  const { page } = window
  const backendNodeId = await vi.waitFor(async () => {
    const { nodes } = await page.send<{ nodes: { role?: { value: string }; name?: { value: string }; backendDOMNodeId: number }[] }>(
      'Accessibility.getFullAXTree',
    )
    const button = nodes.find((node) => node.role?.value === 'button' && node.name?.value === name)
    if (!button) throw new Error(`The toolbar has no button "${name}".`)
    return button.backendDOMNodeId
  })
  const readBox = async () => {
    // The browser ignores a mouse that comes before the first picture of a page.
    await window.evaluate('new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() => done())))')
    return (await page.send<{ model: { content: number[] } }>('DOM.getBoxModel', { backendNodeId })).model.content
  }
  let box = await readBox()
  // It moves with the window's size.
  for (let next = await readBox(); String(next) !== String(box); next = await readBox()) box = next
  const [left, top, , , right, bottom] = box as [number, number, number, number, number, number]
  const click = { x: (left + right) / 2, y: (top + bottom) / 2, button: 'left', clickCount: 1 }
  await page.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...click })
  await page.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...click })
}

afterEach(async () => {
  for (const window of windows.all()) if (window !== parent) await window.close()
})

test('the toolbar goes back, fills the screen and closes, and what a site opens beside itself takes its place', async () => {
  const window = await open('')
  expect(await window.evaluate('[typeof tovan, typeof tovanBrowserAction]')).toEqual(['undefined', 'undefined'])

  await window.evaluate(`document.getElementById('next').click()`)
  await vi.waitFor(() => expect(window.url()).toBe(`${home}next`))
  await press(window, 'Back')
  await vi.waitFor(() => expect(window.url()).toBe(home))

  await press(window, 'Full screen')
  await vi.waitFor(async () => expect(await window.isFullScreen()).toBe(true))
  await press(window, 'Exit full screen')
  await vi.waitFor(async () => expect(await window.isFullScreen()).toBe(false))

  const tried: string[] = []
  window.on('load-failed', ({ url }) => tried.push(url))
  await window.evaluate(`document.getElementById('beside').click()`, { userGesture: true })
  await vi.waitFor(() => expect(tried).toEqual(['https://beside.invalid/']))

  const again = await open('')
  await press(again, 'Back')
  await vi.waitFor(() => expect(again.destroyed).toBe(true))
  await Promise.all([new Promise((resolve) => window.on('closed', () => resolve(undefined))), window.close()])
  expect(windows.all()).toEqual([parent])
})

test('a site that can not be reached leaves no window behind', async () => {
  await expect(open('missing')).rejects.toThrow('ERR_EMPTY_RESPONSE')
  expect(windows.all()).toEqual([parent])
})
