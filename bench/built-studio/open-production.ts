import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { BrowserType, Page } from 'playwright'
import { openTestDisplay } from '../../main/platform/windows/test-display'
import { LocalStore } from '../../main/store'
import { createSampleProduction, createSampleWindow } from '../../packages/schema/canvas/sample-canvas'

// It finds its own files only when it isn't bundled.
const { chromium } = createRequire(import.meta.url)('playwright') as { chromium: BrowserType }

/** The one node that lies apart from the production, in the upper left of the window. */
export const WRITTEN_NODE = '[data-canvas-window][data-node-id="written"]'

/** Starts the built studio, and opens a project with 500 nodes for the measure. */
export async function withOpenProduction(measure: (page: Page, projectId: string) => Promise<void>, environment = {}): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
  const projectId = storeProject(folder)
  const closeDisplay = await openTestDisplay()
  const own = { LANG: 'en_US.UTF-8', TOVAN_DEBUGGING_PORT: '0', TOVAN_DESKTOP_USER_DATA_DIR: join(folder, 'data') }
  const env = { ...process.env, ...environment, ...own, TOVAN_MCP_ENABLED: '0', TOVAN_AGENT_SEARCH_PATH: '' }
  const studio = spawn(process.execPath, ['dist/main/main.js'], { env, stdio: 'ignore' })
  try {
    const portFile = join(folder, 'data', 'browser', 'DevToolsActivePort')
    const port = await until(() => existsSync(portFile) && readFileSync(portFile, 'utf8').split('\n')[0])
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
    const pages = () => browser.contexts().flatMap((context) => context.pages())
    const page = await until(() => pages().find((candidate) => candidate.url().includes('tovan.localhost')))
    await until(() => page.evaluate('tovan.localStore.getLocalWorkspaceFolder().then((state) => state.writable)').catch(() => false))
    await page.getByText('Production', { exact: true }).first().click()
    await measure(page, projectId)
    await browser.close()
  } finally {
    studio.kill()
    await once(studio, 'exit')
    closeDisplay()
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  }
}

function storeProject(folder: string): string {
  const store = new LocalStore({ userDataFolder: join(folder, 'data') })
  const production = createSampleProduction(500)
  const place = { x: -700, y: 0, width: 480, height: 270 }
  const written = createSampleWindow({ id: 'written', type: 'video-generation', ...place, data: { prompt: 'Rain. ' } })
  const document = { ...production, windows: [...production.windows, written], viewport: { x: 600, y: 200, zoom: 0.5 } }
  const { id } = store.projects.createProject('Production')
  store.canvas.saveCanvasDocument(id, document)
  mkdirSync(join(folder, 'workspace'))
  store.workspaces.setLocalWorkspaceFolderPath(join(folder, 'workspace'))
  store.close()
  return id
}

async function until<Value>(read: () => Value | false | undefined | Promise<Value>): Promise<Value> {
  for (let tries = 0; tries < 600; tries += 1) {
    const value = await read()
    if (value) return value
    await pause(100)
  }
  throw new Error('The studio did not get ready.')
}
