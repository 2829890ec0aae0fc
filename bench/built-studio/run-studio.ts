/*
 * Starts the built studio as a child process and connects to its browser through the debugging
 * port. Control passes through a chain of waits: for the file that names the port, for the
 * studio's page, and for a writable workspace. The caller gets the page, the process id, the start
 * time and a quit function; if a step fails, the studio is ended before the error is passed on.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { BrowserType } from 'playwright'

// It finds its own files only when it isn't bundled.
const { chromium } = createRequire(import.meta.url)('playwright') as { chromium: BrowserType }

/** Starts the built studio on a data folder that knows its workspace folder, and waits until it takes changes. */
export async function runStudio(userDataFolder: string, environment = {}) {
  const portFile = join(userDataFolder, 'browser', 'DevToolsActivePort')
  // A file left by an earlier run would name an old port, and the wait below would accept it at
  // once.
  rmSync(portFile, { force: true })
  const own = { LANG: 'en_US.UTF-8', TOVAN_DEBUGGING_PORT: '0', TOVAN_DESKTOP_USER_DATA_DIR: userDataFolder }
  // Later entries win: a caller's environment can turn MCP on again, but can't change the data
  // folder or the debugging port.
  const env = { ...process.env, TOVAN_MCP_ENABLED: '0', ...environment, ...own, TOVAN_AGENT_SEARCH_PATH: '' }
  const began = performance.now()
  const studio = spawn(process.execPath, ['dist/main/main.js'], { env, stdio: 'ignore' })
  // Listens from the start, so quit also resolves when the studio has already ended by itself.
  const ended = once(studio, 'exit')
  async function quit() {
    studio.kill()
    await ended
  }
  try {
    // The first line of the file is the port. While the file is missing or still empty the value
    // is falsy, and the wait goes on.
    const port = await until(() => existsSync(portFile) && readFileSync(portFile, 'utf8').split('\n')[0])
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: 300_000 })
    const pages = () => browser.contexts().flatMap((context) => context.pages())
    const page = await until(() => pages().find((candidate) => candidate.url().includes('tovan.localhost')))
    // A page that is still loading can reject the call; that counts as not ready yet.
    await until(() => page.evaluate('tovan.localStore.getLocalWorkspaceFolder().then((state) => state.writable)').catch(() => false))
    return { page, pid: studio.pid!, startMs: performance.now() - began, quit }
  } catch (error) {
    await quit()
    throw error
  }
}

/**
 * Reads every 50 ms until the value is truthy, so 0 or an empty text also means to wait. After ten
 * minutes the signal makes the pause reject. It is checked only there, so a read that hangs isn't
 * cut off.
 */
async function until<Value>(read: () => Value | false | undefined | Promise<Value>): Promise<Value> {
  const signal = AbortSignal.timeout(600_000)
  while (true) {
    const value = await read()
    if (value) return value
    await pause(50, undefined, { signal })
  }
}
