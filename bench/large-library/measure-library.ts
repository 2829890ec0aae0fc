import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright'
import { runStudio } from '../built-studio/run-studio'
import { type BuiltLibrary, FILM_NODE, FIRST_SCRIPT_NODE, WRITTEN_NODE } from './build-library'

/** Is told each figure as soon as it is known. */
export type Report = (name: string, figure: number) => void

const MOVES = 30
const WORD = 'umbrella '
const CALLS = 10
const QUIET_MS = 60
const STEADY_MS = 250
const LONGEST_REST_MS = 10_000
const IDLE_SECONDS = 3
const PATIENCE_MS = 900_000

/** Walks through a library that was built in the folder, and has settled. */
export async function measureLibrary(folder: string, { projectId, shotId }: BuiltLibrary, report: Report): Promise<void> {
  const port = await findFreePort()
  const endpoint = { TOVAN_MCP_ENABLED: '1', TOVAN_MCP_PORT: `${port}`, TOVAN_MCP_TOKEN: 'bench' }
  const { page, pid, quit } = await runStudio(join(folder, 'data'), endpoint)
  page.setDefaultTimeout(PATIENCE_MS)
  report('start, ms', readProcess(pid).cpuMs)
  const { readCpuMs, rest } = await watchWork(page, pid)
  let hasQuit = false

  async function measure(name: string, act: () => Promise<unknown>, times = 1) {
    await rest()
    const before = await readCpuMs()
    await act()
    await page.evaluate('new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))')
    report(name, ((await readCpuMs()) - before) / times)
  }

  const node = (id: string) => nodeOf(page, id)
  const corner = { position: { x: 20, y: 40 } }
  try {
    await measure('open the project, ms', () => openProject(page))
    await rest()
    const { x, y } = (await node(WRITTEN_NODE).boundingBox())!
    await page.mouse.move(x + 12, y + 12)
    await page.mouse.down()
    const drag = async () => {
      for (let move = 1; move <= MOVES; move += 1) await page.mouse.move(x + 12 + 60 * Math.sin((2 * Math.PI * move) / MOVES), y + 12)
    }
    await measure('drag a node, ms a move', drag, MOVES)
    await page.mouse.up()

    await node(WRITTEN_NODE).click({ position: { x: 12, y: 12 } })
    await page.getByRole('textbox', { name: 'Prompt' }).click()
    await measure('a key in a prompt, ms', () => page.keyboard.type(WORD, { delay: 90 }), WORD.length)
    await rest()
    const { writtenMb } = readProcess(pid)
    const [typedAt, before] = [Date.now(), await readCpuMs()]
    await measure('a changed word until all is quiet, ms', async () => {
      await page.keyboard.type(WORD)
      await pause(1000)
      await rest()
    })
    report('a changed word, MB written', readProcess(pid).writtenMb - writtenMb)
    // That is a large canvas' only after a longer pause.
    const canvasFile = findCanvasFile(folder)
    const signal = AbortSignal.timeout(PATIENCE_MS)
    while (statSync(canvasFile).mtimeMs < typedAt) await pause(200, undefined, { signal })
    await rest()
    report('the same until it is in the folder, ms', (await readCpuMs()) - before)
    report('the same, MB written', readProcess(pid).writtenMb - writtenMb)
    await page.keyboard.press('Escape')
    await rest()
    await measure('idle, ms a second', () => pause(IDLE_SECONDS * 1000), IDLE_SECONDS)

    const call = (name: string, args: () => object) => async () => {
      for (let count = 0; count < CALLS; count += 1) await callTool(port, name, args())
    }
    await measure(
      'get_active_context, ms',
      call('get_active_context', () => ({})),
      CALLS,
    )
    await measure(
      'update_shot, ms',
      call('update_shot', () => ({ shotId, emotion: `Calm ${Math.random()}` })),
      CALLS,
    )

    await measure('open the storyboard, ms', async () => {
      await node(FIRST_SCRIPT_NODE).dblclick(corner)
      await page.getByRole('dialog').getByRole('tab').first().waitFor()
    })
    await page.getByRole('dialog').getByRole('button', { name: /close/i }).first().click()
    await page.getByRole('dialog').waitFor({ state: 'hidden' })
    await measure('open the cutting room, ms', async () => {
      await node(FILM_NODE).dblclick(corner)
      await page.getByRole('button', { name: 'Export film' }).waitFor()
    })
    report('main process, MB of memory', readProcess(pid).memoryMb)
    await page.getByRole('dialog').getByRole('button', { name: /close/i }).first().click()

    const readRevision = () => page.evaluate(`tovan.localStore.getCanvasDocumentRevision('${projectId}')`)
    await node(WRITTEN_NODE).click({ position: { x: 12, y: 12 } })
    await page.getByRole('textbox', { name: 'Prompt' }).click()
    const revision = await readRevision()
    await page.keyboard.type(WORD)
    const typedLastAt = performance.now()
    while ((await readRevision()) === revision) await pause(20, undefined, { signal })
    report('a changed word is kept after, ms on the clock', performance.now() - typedLastAt)
    await page.keyboard.type(WORD)
    const askedAt = performance.now()
    hasQuit = true
    await quit()
    report('quit during a save, ms on the clock', performance.now() - askedAt)
  } finally {
    if (!hasQuit) await quit()
  }
}

/** The first start puts all files into the workspace folder, and the first opening brings the canvas up to date with its World. */
export async function settleLibrary(folder: string): Promise<void> {
  const { page, pid, quit } = await runStudio(join(folder, 'data'))
  try {
    page.setDefaultTimeout(PATIENCE_MS)
    const signal = AbortSignal.timeout(PATIENCE_MS)
    const receipt = join(folder, 'workspace', '.tovan', 'migration', 'local-media-v1.json')
    while (!existsSync(receipt)) await pause(200, undefined, { signal })
    await openProject(page)
    await pause(1000)
    await (await watchWork(page, pid)).rest()
  } finally {
    await quit()
  }
}

async function openProject(page: Page): Promise<void> {
  await page.getByText('Production', { exact: true }).first().click()
  await nodeOf(page, WRITTEN_NODE).waitFor()
}

function nodeOf(page: Page, id: string) {
  return page.locator(`[data-canvas-window][data-node-id="${id}"]`)
}

/** The computing time of page and main process. */
async function watchWork(page: Page, pid: number) {
  const browser = await page.context().newCDPSession(page)
  await browser.send('Performance.enable', { timeDomain: 'threadTicks' })

  async function readCpuMs(): Promise<number> {
    const { metrics } = await browser.send('Performance.getMetrics')
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000 + readProcess(pid).cpuMs
  }

  /** Until a second takes hardly any work, or no less than the one before. */
  async function rest() {
    const end = performance.now() + LONGEST_REST_MS
    let [before, lastMs] = [await readCpuMs(), Number.POSITIVE_INFINITY]
    while (performance.now() < end) {
      await pause(1000)
      const now = await readCpuMs()
      const usedMs = now - before
      if (usedMs < QUIET_MS || (usedMs < STEADY_MS && usedMs > lastMs * 0.8)) return
      ;[before, lastMs] = [now, usedMs]
    }
  }

  return { readCpuMs, rest }
}

function findCanvasFile(folder: string): string {
  const workspace = join(folder, 'workspace')
  const name = readdirSync(workspace, { recursive: true, encoding: 'utf8' }).find((path) => path.endsWith('canvas.json'))
  if (!name) throw new Error('The workspace folder has no canvas.')
  return join(workspace, name)
}

/** Zeros where the system doesn't tell. */
function readProcess(pid: number) {
  if (!existsSync(`/proc/${pid}/stat`)) return { cpuMs: 0, memoryMb: 0, writtenMb: 0 }
  const read = (file: string) => readFileSync(`/proc/${pid}/${file}`, 'utf8')
  // In hundredths of a second, after the name, which may hold blanks.
  const times = read('stat').split(') ')[1]!.split(' ').slice(11, 13)
  return {
    cpuMs: times.reduce((sum, time) => sum + Number(time) * 10, 0),
    memoryMb: Number(/VmRSS:\s*(\d+)/.exec(read('status'))?.[1]) / 1024,
    writtenMb: Number(/write_bytes: (\d+)/.exec(read('io'))?.[1]) / 1e6,
  }
}

async function callTool(port: number, name: string, args: object): Promise<void> {
  const response = await fetch(`http://127.0.0.1:${port}/mcp`, {
    method: 'POST',
    headers: { authorization: 'Bearer bench', 'content-type': 'application/json', accept: 'application/json, text/event-stream' },
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name, arguments: args } }),
  })
  const answer = await response.text()
  if (!answer.includes('"result"') || answer.includes('"isError"')) throw new Error(answer)
}

async function findFreePort(): Promise<number> {
  const probe = createServer()
  await once(probe.listen(0, '127.0.0.1'), 'listening')
  const { port } = probe.address() as AddressInfo
  probe.close()
  return port
}
