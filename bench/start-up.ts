// From the start of the browser to a usable interface, against the same browser with an empty page in an app window.
// Run with `npm run bench start-up`; at most 1.5 is wanted.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ScriptBridge } from '../main/platform/bridge'
import { findBrowser } from '../main/platform/browser/find-browser'
import { InterfaceServer } from '../main/platform/page-server/interface-server'
import { INTERFACE_ORIGIN } from '../main/platform/page-server/own-addresses'
import { serveFolder } from '../main/platform/page-server/serve-folder'
import { AppWindows } from '../main/platform/windows/app-windows'
import { openTestDisplay } from '../main/platform/windows/test-display'

const ROUNDS = 9
const LOOK = { width: 1440, height: 900, title: 'TovanStudio', backgroundColor: '#0f1014' }
const IS_USABLE = `new Promise((resolve) => {
  const look = () => requestAnimationFrame(document.getElementById('root')?.childElementCount > 0 ? resolve : look)
  look()
})`

const closeDisplay = await openTestDisplay()
const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
const server = new InterfaceServer(serveFolder('dist/page'))
await server.start()
const pageScript = readFileSync('dist/bridge/bridge.js', 'utf8')
const bridge = new ScriptBridge({ server, pageAddress: `${INTERFACE_ORIGIN}/`, pageScript })
bridge.start()

// The first round of both fills their profiles. Then they take turns, so that whatever else the machine does slows down both.
await startStudio()
await startEmptyWindow()
const times = { studio: [] as number[], empty: [] as number[] }
for (let round = 0; round < ROUNDS; round++) {
  times.studio.push(await startStudio())
  times.empty.push(await startEmptyWindow())
}
const [studioMs, emptyMs] = [median(times.studio), median(times.empty)]
console.log(`usable after ${studioMs.toFixed(0)} ms, an empty window after ${emptyMs.toFixed(0)} ms: ${(studioMs / emptyMs).toFixed(2)}`)

bridge.dispose()
await server.close()
closeDisplay()
rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })

async function startStudio(): Promise<number> {
  const windows = new AppWindows({ profileFolder: join(folder, 'studio'), own: server })
  const start = performance.now()
  const window = await bridge.openWindow((script) => windows.open({ ...LOOK, pageScript: script }))
  await window.loadUrl(`${INTERFACE_ORIGIN}/`)
  await window.evaluate(IS_USABLE)
  const time = performance.now() - start
  await windows.close()
  return time
}

/** The page itself tells when it is on the screen. */
async function startEmptyWindow(): Promise<number> {
  const pages = createServer((request, response) => {
    if (request.url === '/')
      response.setHeader('Content-Type', 'text/html').end(`<script>requestAnimationFrame(() => fetch('/shown'))</script>`)
    else response.end(() => request.url === '/shown' && pages.emit('shown'))
  }).listen(0, '127.0.0.1')
  await once(pages, 'listening')
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []
  const size = `--window-size=${LOOK.width},${LOOK.height}`
  const address = `--app=http://127.0.0.1:${(pages.address() as AddressInfo).port}/`
  const start = performance.now()
  const switches = [`--user-data-dir=${join(folder, 'empty')}`, '--no-first-run', '--no-default-browser-check', size, ...asRoot, address]
  const browser = spawn(findBrowser(), switches, { stdio: 'ignore' })
  await once(pages, 'shown')
  const time = performance.now() - start
  browser.kill()
  await once(browser, 'exit')
  pages.closeAllConnections()
  pages.close()
  return time
}

function median(values: number[]): number {
  return values.sort((first, second) => first - second)[values.length >> 1] ?? 0
}
