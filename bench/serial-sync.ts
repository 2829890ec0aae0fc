// A serial of thirty episodes on its way through the cloud, to a second computer in the end: for how long the main process stands still,
// against reading the serial's JSON at once. Run with `npm run bench serial-sync`; less than 1 is wanted wherever somebody works.
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { AuthSessionService } from '../main/account'
import { MemoryKeychain, SecureStrings } from '../main/platform/secure-strings'
import { LocalStore } from '../main/store'
import { PersonalSyncService } from '../main/sync'
import { createStoredProduction } from '../packages/schema/canvas/sample-production'
import { toList, toRecord } from '../packages/schema/record-reading'
import { startCloudStandIn } from '../stand-ins/cloud'
import { againstAim } from './figures/against-aim'
import { MB } from './transfers/paced-line'

const EPISODES = 30
const SHOTS_PER_EPISODE = 50
const EDITS = 3
/**
 * As a multiple of the time that one JSON.parse of the serial takes.
 */
const LONGEST_STALL = 1
const PASSWORD = 'a long password'

/**
 * Started by hand, the script has no argument and serves; its child gets the address of the cloud
 * and measures.
 */
const [origin] = process.argv.slice(2)
if (origin) await measureDevices(origin)
else await serve()

/** In a process of its own, whose work and memory don't touch the measures. */
async function serve(): Promise<void> {
  const cloud = await startCloudStandIn()
  cloud.accounts.create({ username: 'mei', password: PASSWORD, email: 'mei@example.com' })
  // The cloud has to stay open until the child has gone, since all its pushes and pulls go there.
  await once(fork(process.argv[1]!, [cloud.origin]), 'exit')
  await cloud.close()
}

async function measureDevices(address: string): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
  try {
    const home = await openDevice(folder, address)
    const { id } = home.store.projects.createProject('Serial')
    const document = createStoredProduction(EPISODES * (2 * SHOTS_PER_EPISODE + 4), SHOTS_PER_EPISODE)
    // Made once, before any edit, so that every step is held against reading the same text.
    const json = JSON.stringify(document)
    console.log(`${document.windows.length} nodes, ${(json.length / MB).toFixed(0)} MB`)
    const report = (name: string, work: () => Promise<void>, aim?: number) => measure(name, work, json, aim)
    // Moves only the first node. The list and the node are copied, so each edit starts from the
    // unchanged document and differs from the one before by x alone.
    const edit = (x: number) =>
      home.store.canvas.saveCanvasDocument(id, { ...document, windows: document.windows.with(0, { ...document.windows[0]!, x }) })
    // Saves the serial for the first time; before this the project has no nodes to push.
    edit(0)
    home.store.settings.setActiveProjectId(id)
    await report('first push', () => home.sync.synchronizePersonalWorkspace(), LONGEST_STALL)
    for (let x = 1; x <= EDITS; x++) {
      edit(x)
      // The last push before the program ends waits for no pause in the work.
      await report('push of an edit', () => home.sync.synchronizePersonalWorkspace(false, undefined, { isLast: true }), LONGEST_STALL)
      await report('pull after it', () => home.sync.synchronizePersonalWorkspace(), LONGEST_STALL)
    }
    // Opened after the edits, with an empty store, so that its first synchronization has to bring
    // the whole serial.
    const second = await openDevice(folder, address)
    const arrive = async (name: string, x: number) => {
      await report(name, () => second.sync.synchronizePersonalWorkspace(), LONGEST_STALL)
      const [node] = toList(second.store.canvas.getCanvasDocument(id)?.windows)
      // Checked after the measuring, so that it doesn't count. An arrival that brought nothing, or
      // an older state, would otherwise pass for a fast one: after the first it must be 3, after
      // the second 4.
      if (toRecord(node).x !== x) throw new Error(`${name}: it has not come.`)
    }
    await arrive('arrival on a second computer', EDITS)
    edit(EDITS + 1)
    // Not measured, but needed: the second computer can only fetch what has reached the cloud.
    await home.sync.synchronizePersonalWorkspace(false, undefined, { isLast: true })
    await arrive('arrival of an edit there', EDITS + 1)
    for (const { store } of [home, second]) store.close()
  } finally {
    rmSync(folder, { recursive: true })
  }
}

async function openDevice(folder: string, address: string) {
  // Each device has a store folder and a keychain of its own, and both log in to the same account,
  // so they share nothing but the cloud.
  const store = new LocalStore({ userDataFolder: mkdtempSync(join(folder, 'store-')) })
  const secureStrings = new SecureStrings(new MemoryKeychain())
  const account = new AuthSessionService({ userDataFolder: store.userDataFolder, secureStrings, fetch, cloudAddress: () => address })
  await account.authenticate({ path: '/v1/auth/login', body: { username: 'mei', password: PASSWORD } })
  const state = account.getState()
  // Gives the store the account's user before anything is saved in it or synchronized. Only the
  // authenticated state carries a user.
  if (state.status === 'authenticated') store.setAccessContext(state.user.id)
  return { store, sync: new PersonalSyncService({ store, account }) }
}

async function measure(name: string, work: () => Promise<void>, json: string, aim: number | undefined): Promise<void> {
  globalThis.gc?.()
  const plainBegan = performance.now()
  // The yardstick is taken anew before each step, so that it meets the machine in the same
  // condition. It is over before the monitor starts, or it would count as a stall itself.
  JSON.parse(json)
  const plainMs = performance.now() - plainBegan
  await sleep(50)
  const stalls = monitorEventLoopDelay({ resolution: 5 })
  stalls.enable()
  const began = performance.now()
  await work()
  // Taken before the pause below, which isn't part of the work.
  const seconds = ((performance.now() - began) / 1000).toFixed(1)
  // A stall is recorded only when the monitor's timer next gets its turn. Without this pause, one
  // at the very end of the work would be lost.
  await sleep(20)
  stalls.disable()
  // The monitor counts in nanoseconds: 42,000,000 becomes 42 ms.
  const stallMs = stalls.max / 1e6
  console.log(
    `${name}: ${seconds} s, longest stall ${stallMs.toFixed(0)} ms, ${againstAim(stallMs / plainMs, aim)} times reading it at once`,
  )
}
