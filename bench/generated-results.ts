// Downloading a generated video into the store, against piping the same answer through a hash into a file. Run with
// `npm run bench generated-results`; at most 1.2 is wanted, and memory that doesn't grow with the video.
import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createWriteStream, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { pipeline } from 'node:stream/promises'
import { downloadVideoResult } from '../main/media-providers/result-download'
import { NetworkSessions } from '../main/platform/network'
import { LocalStore } from '../main/store'
import { againstAim } from './figures/against-aim'

const ROUNDS = 7
const MB = 1024 * 1024

/** In a process of its own, so that its time and memory aren't counted. The path is the number of megabytes. */
const SERVER = `
  const chunk = require('node:crypto').randomBytes(${MB})
  chunk.write('mdat', 4)
  const server = require('node:http').createServer((request, response) => {
    const count = Number(request.url.slice(1))
    response.writeHead(200, { 'content-type': 'video/mp4', 'content-length': count * chunk.length })
    require('node:stream').Readable.from(Array(count).fill(chunk)).pipe(response)
  })
  server.listen(0, '127.0.0.1', () => console.log('http://127.0.0.1:' + server.address().port))`

const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
const server = spawn(process.execPath, ['-e', SERVER], { stdio: ['ignore', 'pipe', 'inherit'] })
const network = new NetworkSessions().default
network.setProxy({ mode: 'direct' })
try {
  const origin = String(await once(server.stdout, 'data')).trim()
  for (const megabytes of [200, 450]) await compare(`${origin}/${megabytes}`, megabytes)
} finally {
  server.kill()
  await network.closeAllConnections()
  rmSync(folder, { recursive: true })
}

async function compare(url: string, megabytes: number): Promise<void> {
  const [ours, plain]: [Measure[], Measure[]] = [[], []]
  for (let round = 0; round < ROUNDS; round++) {
    const userDataFolder = join(folder, 'store')
    const store = new LocalStore({ userDataFolder })
    ours.push(await measure(() => storeResult(store, url)))
    store.close()
    rmSync(userDataFolder, { recursive: true })
    plain.push(await measure(() => pipeToFile(url, join(folder, 'plain.mp4'))))
    rmSync(join(folder, 'plain.mp4'))
  }
  const fastest = (runs: Measure[]) => Math.min(...runs.map(({ ms }) => ms))
  const describe = (runs: Measure[]) => {
    const most = (key: keyof Measure) => Math.max(...runs.map((run) => run[key])).toFixed(0)
    return `${fastest(runs).toFixed(0)} ms, at most ${most('bufferMb')} MB of buffers, longest block ${most('blockMs')} ms`
  }
  console.log(`store a result of ${megabytes} MB: ${againstAim(fastest(ours) / fastest(plain), 1.2)}`)
  console.log(`  ours   ${describe(ours)}\n  plain  ${describe(plain)}`)
}

function storeResult(store: LocalStore, url: string) {
  return downloadVideoResult(
    { network, store },
    {
      url,
      timeoutMs: 60_000,
      name: 'video',
      durationSeconds: 5,
      origin: { provider: 'kie', model: 'model', prompt: 'A harbour', generationSource: {} },
      onStoring() {},
    },
  )
}

/** Flushed to the disk, as the store's file is. */
async function pipeToFile(url: string, path: string): Promise<string> {
  const hash = createHash('sha256')
  async function* hashed(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      hash.update(chunk)
      yield chunk
    }
  }
  await pipeline(hashed((await fetch(url)).body!), createWriteStream(path, { flush: true }))
  return hash.digest('hex')
}

interface Measure {
  ms: number
  bufferMb: number
  blockMs: number
}

async function measure(work: () => Promise<unknown>): Promise<Measure> {
  const delay = monitorEventLoopDelay()
  let bufferMb = 0
  const sampling = setInterval(() => (bufferMb = Math.max(bufferMb, process.memoryUsage().arrayBuffers / MB)), 20)
  delay.enable()
  const start = performance.now()
  await work()
  const ms = performance.now() - start
  delay.disable()
  clearInterval(sampling)
  return { ms, bufferMb, blockMs: delay.max / 1e6 }
}
