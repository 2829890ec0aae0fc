/*
 * Runs a small local site and opens it as a page of somebody else, to see that refused navigations
 * leave the present page in place, that only the permitted address opens a window, and that this
 * window has the same rules and closes with its opener.
 */
import { randomUUID } from 'node:crypto'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { InterfaceServer } from '../page-server/interface-server'
import type { AppWindow } from './app-window'
import { AppWindows } from './app-windows'

const LOOK = { width: 800, height: 600, title: 'Web', backgroundColor: '#0f1014' }

test('a page of somebody else stays within its rules, and so do the windows it may open', async () => {
  const site = createServer((request, response) => {
    // The address itself is permitted and only its target isn't, so this shows that redirects are
    // judged too.
    if (request.url === '/away') response.writeHead(302, { Location: 'http://localhost:9/' }).end()
    else response.setHeader('Content-Type', 'text/html').end(`<!doctype html><title>${request.url}</title>`)
  })
  // Port 0 lets the system pick a free one, which can be read only once the server listens.
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const own = new InterfaceServer(async () => ({ status: 404, headers: {} }))
  const windows = new AppWindows({ profileFolder: join(tmpdir(), `web-page-${randomUUID()}`), own, hidden: true })
  onTestFinished(async () => {
    await windows.close()
    site.closeAllConnections()
    site.close()
  })

  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  // The slash ends the port: without it, a prefix with port 4000 would also match 40001.
  const mayNavigate = (address: string) => address.startsWith(`${url}/`)
  const window = await windows.openWebPage(LOOK, { mayNavigate, mayOpenWindow: (address) => address === `${url}/popup` })
  await window.loadUrl(`${url}/`)
  await expect(window.loadUrl(`${url}/away`)).rejects.toMatchObject({ code: 'load' })
  await expect(window.loadUrl('file:///etc/hostname')).rejects.toMatchObject({ code: 'load' })
  // The title is still that of the first page after two refused navigations.
  expect(await window.evaluate('document.title')).toBe('/')

  const refused: string[] = []
  // Both listeners have to be there before the page calls `open`, or the events would be missed.
  window.on('window-refused', (details) => refused.push(details.url))
  const opened = new Promise<AppWindow>((resolve) => window.on('window-opened', (details) => resolve(details.window)))
  // `void` keeps the window object out of the result, and the user gesture keeps the popup blocker
  // out of the test.
  for (const path of ['other', 'popup']) await window.evaluate(`void open('${url}/${path}')`, { userGesture: true })
  const popup = await opened
  expect(refused).toEqual([`${url}/other`])
  await vi.waitFor(async () => expect(await popup.evaluate('document.title')).toBe('/popup'))
  await expect(popup.loadUrl(`${url}/away`)).rejects.toMatchObject({ code: 'load' })
  expect(windows.all()).toContain(popup)

  // Listens before the opener closes, since the popup's event may come during that call.
  const closed = new Promise((resolve) => popup.on('closed', resolve))
  await window.close()
  await closed
})
