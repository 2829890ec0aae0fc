// Storing a provider's 300 MB video, against piping the same answer into a file that is hashed and flushed, too. Run with
// `npm run bench media-results`; at most 1.2 is wanted, in flat memory.
import { fork } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { downloadVideoResult } from '../main/media-providers/result-download'
import { LocalStore } from '../main/store'
import { againstAim } from './figures/against-aim'
import { hashIntoFile } from './transfers/hash-into-file'

const MB = 1024 * 1024
const RESULT_MB = 300
const ROUNDS = 5
/** Megabytes a second: as fast as this computer can, and a gigabit line. */
const LINES = { loopback: Infinity, gigabit: 119 }

// The script forks itself, and the flag tells the child to be the server.
if (process.argv.includes('--serve')) await serve()
else await compare()

/** In a process of its own, so that its work and memory don't count. */
async function serve(): Promise<void> {
  const block = randomBytes(MB)
  async function* blocks(speed: number) {
    const started = performance.now()
    for (let sent = 0; sent < RESULT_MB; sent++) {
      // Milliseconds until this block is due, counted from the start and not from the block
      // before, so that late timers don't add up. At 119 MB a second, block 119 is due after 1000
      // ms. At Infinity the quotient is 0, so nothing waits.
      const early = started + (sent / speed) * 1000 - performance.now()
      if (early > 1) await new Promise((resolve) => setTimeout(resolve, early))
      // The same block goes out 300 times, so that making random bytes doesn't hold up the
      // sending.
      yield block
    }
  }
  const server = createServer((request, response) => {
    response.writeHead(200, { 'content-type': 'video/mp4', 'content-length': RESULT_MB * MB })
    // The path is the speed: "/119" becomes 119, and "/Infinity" becomes Infinity.
    void pipeline(blocks(Number(request.url?.slice(1))), response)
  })
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  process.send?.((server.address() as AddressInfo).port)
}

async function compare(): Promise<void> {
  const server = fork(process.argv[1]!, ['--serve'])
  try {
    // The port arrives after the server has begun to listen, so no request can come too early.
    const [port] = (await once(server, 'message')) as [number]
    for (const [line, speed] of Object.entries(LINES)) {
      const url = `http://127.0.0.1:${port}/${speed}`
      const rounds = []
      for (let round = 0; round < ROUNDS; round++)
        rounds.push({ ours: await measure(url, storeResult), plain: await measure(url, pipeToFile) })
      // Each side has its own median, which may come from different rounds. The megabytes belong
      // to the round with the median time; they are no median themselves.
      const [ours, plain] = [median(rounds.map((round) => round.ours)), median(rounds.map((round) => round.plain))]
      console.log(
        `${line}: ${againstAim(ours.ms / plain.ms, 1.2)} (${ours.ms} ms against ${plain.ms} ms; buffers ${ours.mb} MB against ${plain.mb} MB)`,
      )
    }
  } finally {
    // The child would go on listening, and its channel would keep this process alive.
    server.kill()
  }
}

async function measure(url: string, save: (url: string, store: LocalStore) => Promise<unknown>) {
  const userDataFolder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
  const store = new LocalStore({ userDataFolder })
  // Exists only when Node runs with --expose-gc; otherwise the round starts with whatever is left
  // over.
  globalThis.gc?.()
  let peak = 0
  // Looks every 20 ms at the memory behind buffers, which lies outside the JavaScript heap. A peak
  // between two looks goes unseen.
  const watch = setInterval(() => (peak = Math.max(peak, process.memoryUsage().arrayBuffers)), 20)
  try {
    const started = performance.now()
    await save(url, store)
    return { ms: Math.round(performance.now() - started), mb: Math.round(peak / MB) }
  } finally {
    // The timer has to stop on failure, too, or the process would never end. The store closes
    // before its folder goes.
    clearInterval(watch)
    store.close()
    rmSync(userDataFolder, { recursive: true })
  }
}

function storeResult(url: string, store: LocalStore) {
  const network = { fetch, resolveProxy: async () => 'DIRECT' }
  const origin = { provider: 'runway', model: 'seedance2', prompt: 'A film', generationSource: {} } as const
  const hooks = { refused: (status: number) => new Error(`HTTP ${status}`), check() {}, onStoring() {} }
  return downloadVideoResult({ network, store }, { url, origin, name: 'film', timeoutMs: 60_000, durationSeconds: 15, ...hooks })
}

function pipeToFile(url: string, { userDataFolder }: LocalStore) {
  return hashIntoFile(url, join(userDataFolder, 'film.mp4'))
}

function median<Measure extends { ms: number }>(measures: Measure[]): Measure {
  // The whole measure with the middle time: of five, the third. The list must not be empty.
  return measures.toSorted((one, other) => one.ms - other.ms)[measures.length >> 1]!
}
