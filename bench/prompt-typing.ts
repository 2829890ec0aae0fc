// From a key to the painted letter in a node's prompt, in the built studio with 500 nodes on the canvas, against a bare text
// area that lies over the same canvas. Run with `npm run bench prompt-typing`; at most 1.5 is wanted.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { BrowserType, Locator } from 'playwright'
import { createSampleProduction, createSampleWindow } from '../packages/schema/canvas/sample-canvas'
import { openTestDisplay } from '../main/platform/windows/test-display'
import { LocalStore } from '../main/store'

// It finds its own files only when it isn't bundled.
const { chromium } = createRequire(import.meta.url)('playwright') as { chromium: BrowserType }

const ROUNDS = 4
const SENTENCE = 'she lifts the red umbrella and waits '
const BETWEEN_KEYS_MS = 90
/** A task that follows the next frame runs when that has been painted. */
const TIME_KEYS = `window.keyTimes = []
addEventListener('keydown', ({ timeStamp }) => requestAnimationFrame(() => {
  const { port1, port2 } = new MessageChannel()
  port1.onmessage = () => keyTimes.push(performance.now() - timeStamp)
  port2.postMessage(0)
}), true)
document.body.insertAdjacentHTML('beforeend', '<textarea id="bare" style="position:fixed;z-index:999;top:80px;right:16px;width:320px;height:96px"></textarea>')`

const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
storeProject()
const closeDisplay = await openTestDisplay()
const env = { ...process.env, LANG: 'en_US.UTF-8', TOVAN_DEBUGGING_PORT: '0', TOVAN_DESKTOP_USER_DATA_DIR: join(folder, 'data') }
const studio = spawn(process.execPath, ['dist/main/main.js'], { env, stdio: 'ignore' })
try {
  await measure()
} finally {
  studio.kill()
  await once(studio, 'exit')
  closeDisplay()
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
}

function storeProject() {
  const store = new LocalStore({ userDataFolder: join(folder, 'data') })
  const production = createSampleProduction(500)
  const written = createSampleWindow({
    id: 'written',
    type: 'video-generation',
    x: -700,
    y: 0,
    width: 480,
    height: 270,
    data: { prompt: 'Rain. ' },
  })
  const document = { ...production, windows: [...production.windows, written], viewport: { x: 600, y: 200, zoom: 0.5 } }
  store.canvas.saveCanvasDocument(store.projects.createProject('Production').id, document)
  mkdirSync(join(folder, 'workspace'))
  store.workspaces.setLocalWorkspaceFolderPath(join(folder, 'workspace'))
  store.close()
}

async function measure() {
  const portFile = join(folder, 'data', 'browser', 'DevToolsActivePort')
  const port = await until(() => existsSync(portFile) && readFileSync(portFile, 'utf8').split('\n')[0])
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const page = await until(() =>
    browser
      .contexts()[0]
      ?.pages()
      .find((candidate) => candidate.url().includes('tovan.localhost')),
  )
  await until(() => page.evaluate('tovan.localStore.getLocalWorkspaceFolder().then((state) => state.writable)').catch(() => false))
  await page.getByText('Production', { exact: true }).first().click()
  await page.locator('[data-canvas-window][data-node-id="written"]').click({ position: { x: 12, y: 12 } })
  await page.evaluate(TIME_KEYS)

  async function typeInto(field: Locator): Promise<number[]> {
    await field.click()
    await pause(2000)
    await page.keyboard.type(SENTENCE, { delay: BETWEEN_KEYS_MS })
    await pause(2000)
    return page.evaluate('keyTimes.splice(0)')
  }
  const times = { prompt: [] as number[], bare: [] as number[] }
  for (let round = 0; round < ROUNDS; round += 1) {
    times.prompt.push(...(await typeInto(page.getByRole('textbox', { name: 'Prompt' }))))
    times.bare.push(...(await typeInto(page.locator('#bare'))))
  }
  for (const share of [0.5, 0.95]) {
    const [ours, plain] = [within(times.prompt, share), within(times.bare, share)]
    console.log(`${share * 100} of 100 keys within ${ours.toFixed(1)} ms, text area ${plain.toFixed(1)} ms: ${(ours / plain).toFixed(2)}`)
  }
  await browser.close()
}

function within(times: number[], share: number): number {
  return times.toSorted((first, second) => first - second)[Math.floor(times.length * share)] ?? NaN
}

async function until<Value>(read: () => Value | false | undefined | Promise<Value>): Promise<Value> {
  for (let tries = 0; tries < 600; tries += 1) {
    const value = await read()
    if (value) return value
    await pause(100)
  }
  throw new Error('The studio did not get ready.')
}
