// From the start of the whole program to its interface: against the same browser with an empty page in an app window, and signed
// in against signed out, with a real keychain. Run with `npm run bench start-up`.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { runKeychain } from '../e2e/run-keychain'
import { AuthSessionService } from '../main/account'
import { readAppInfo } from '../main/platform/app-life'
import { findBrowser } from '../main/platform/browser/find-browser'
import { SecureStrings, SystemKeychain } from '../main/platform/secure-strings'
import { openTestDisplay } from '../main/platform/windows/test-display'
import { startCloudStandIn } from '../stand-ins/cloud'
import { againstAim } from './figures/against-aim'

/**
 * Round 0 comes on top of these, so each side starts eight times and seven times count.
 */
const ROUNDS = 7

/**
 * The steps run from first to last. Those of the keychain are put in front, so they run before the
 * display is closed; the cloud and the folder go last.
 */
const cleanUps: (() => unknown)[] = [await openTestDisplay()]
const cloud = await startCloudStandIn()
// This must come before registerIn and the first start, since every program started below inherits
// this environment.
Object.assign(process.env, cloud.env, await runKeychain((step) => cleanUps.unshift(step)))
const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
cleanUps.push(
  () => cloud.close(),
  () => rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 }),
)

try {
  // Only this folder gets an account. The one named out is never registered, which makes the
  // signed-out side.
  await registerIn(join(folder, 'in'))
  // The first round of each fills their folders. Then they take turns, so that whatever else the machine does slows down all.
  const times = { in: [] as number[], out: [] as number[], empty: [] as number[] }
  for (let round = 0; round <= ROUNDS; round++) {
    for (const side of ['in', 'out'] as const) times[side].push(await start(side))
    times.empty.push(await startEmptyWindow())
  }
  // The eight starts on the folder with the account should each ask for auth/me, so seven requests
  // or fewer mean that at least one did not.
  if (count('auth/me') <= ROUNDS) throw new Error('The program did not start signed in.')
  const [signedIn, signedOut, empty] = [median(times.in.slice(1)), median(times.out.slice(1)), median(times.empty.slice(1))]
  console.log(
    `usable after ${signedOut.toFixed(0)} ms, an empty window after ${empty.toFixed(0)} ms: ${againstAim(signedOut / empty, 1.4)}`,
  )
  console.log(`signed in ${signedIn.toFixed(0)} ms, signed out ${signedOut.toFixed(0)} ms: ${againstAim(signedIn / signedOut, 1.1)}`)

  // Set only after the medians are taken, because each later start with an account meets the
  // stalled answer.
  cloud.faults.at('auth/me', { kind: 'stall' })
  const silent = await start('in')
  console.log(`signed in with a silent service ${silent.toFixed(0)} ms: ${(silent / signedOut).toFixed(2)}`)
} finally {
  for (const step of cleanUps) await step()
}

/**
 * Registers through the program's own session service and stores under the keychain name that
 * readAppInfo gives, so that the started program can find the session again.
 */
async function registerIn(userDataFolder: string) {
  const { name } = readAppInfo({ rootFolder: process.cwd(), packaged: false, userDataFolder })
  const secureStrings = new SecureStrings(new SystemKeychain(name))
  const session = new AuthSessionService({ userDataFolder, secureStrings, fetch, cloudAddress: () => cloud.origin })
  await session.authenticate({ path: '/v1/auth/register', body: { username: 'lan', password: 'a long password' } })
}

/** The rail asks whether the cloud is there as soon as it is drawn. */
async function start(side: string): Promise<number> {
  const env = { ...process.env, TOVAN_DESKTOP_USER_DATA_DIR: join(folder, side), TOVAN_AGENT_SEARCH_PATH: '' }
  // The requests of earlier starts stay in the list, so a start is recognised by a count above the
  // one noted here.
  const [asked, began] = [count('health'), performance.now()]
  const program = spawn(process.execPath, ['dist/main/main.js'], { env, stdio: 'ignore' })
  // Listened for before the program is killed, so that an exit during the wait is not missed
  // either.
  const ended = once(program, 'exit')
  try {
    // One limit for the whole wait and not for each pause. When it runs out the pause throws, and
    // the program is still ended below.
    const signal = AbortSignal.timeout(120_000)
    while (count('health') === asked) await pause(5, undefined, { signal })
    return performance.now() - began
  } finally {
    program.kill()
    // The next round uses the same folder, so the program must be gone before this returns.
    await ended
  }
}

/** The page itself tells when it is on the screen. */
async function startEmptyWindow(): Promise<number> {
  const pages = createServer((request, response) => {
    // The browser may ask for other paths too; they get an empty answer, and only /shown ends the
    // wait.
    if (request.url === '/')
      response.setHeader('Content-Type', 'text/html').end(`<script>requestAnimationFrame(() => fetch('/shown'))</script>`)
    else response.end(() => request.url === '/shown' && pages.emit('shown'))
  }).listen(0, '127.0.0.1')
  await once(pages, 'listening')
  // Chromium refuses to run as root with its sandbox. Windows has no getuid, hence the optional
  // call.
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []
  const size = '--window-size=1440,900'
  const address = `--app=http://127.0.0.1:${(pages.address() as AddressInfo).port}/`
  const start = performance.now()
  const switches = [`--user-data-dir=${join(folder, 'empty')}`, '--no-first-run', '--no-default-browser-check', size, ...asRoot, address]
  const browser = spawn(findBrowser(), switches, { stdio: 'ignore' })
  await once(pages, 'shown')
  const time = performance.now() - start
  browser.kill()
  await once(browser, 'exit')
  // Connections that the browser kept alive would otherwise hold the server open.
  pages.closeAllConnections()
  pages.close()
  return time
}

function count(step: string): number {
  return cloud.requests.filter((request) => request.step === step).length
}

/**
 * Sorts the given array in place, so callers hand over a copy. Of seven values it takes index 3,
 * the fourth; an empty array gives 0.
 */
function median(values: number[]): number {
  return values.sort((first, second) => first - second)[values.length >> 1] ?? 0
}
