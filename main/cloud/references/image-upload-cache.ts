import { createHash, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, readdir, readFile, rename, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isBlobHash } from '#schema/blob-hash'
import { awakeTimeLimit } from '../../platform/awake-time-limit'
import type { UploadJob } from './upload-worker'

export interface UploadCopy {
  filePath: string
  sizeBytes: number
  hash: string
}

export interface UploadCopyLease {
  /** Null when the original is to be sent. */
  copy: UploadCopy | null
  /** Until then the copy stays on disk. */
  release(): Promise<void>
}

export const WORTH_ENCODING_ABOVE_BYTES = 512 * 1024
const MAX_SHARE_OF_SOURCE = 0.8
/** A large photo takes long while a film is exported, and its original may be seen lying on its side. */
const ENCODING_LIMIT_MS = 60_000
const MAX_ENCODINGS = 2
const ENTRY_NAME = /^[\da-f]{64}-q90-v1\.webp$/

/** WebP copies of large reference pictures, kept on disk by the source's hash. Whatever goes wrong, there is merely no copy. */
export class ImageUploadCache {
  readonly #folder: string
  readonly #limits: { bytes: number; entries: number }
  readonly #preparing = new Map<string, Promise<UploadCopy | null>>()
  readonly #pins = new Set<{ entry: string }>()
  readonly #waitingForSlot: (() => void)[] = []
  #encodings = 0
  #pruning = Promise.resolve()

  constructor(folder: string, limits = { bytes: 256 * 1024 * 1024, entries: 500 }) {
    this.#folder = folder
    this.#limits = limits
  }

  async acquire(sourceHash: string, sourcePath: string, sourceSizeBytes: number): Promise<UploadCopyLease> {
    if (!isBlobHash(sourceHash)) return { copy: null, release: async () => {} }
    await this.#pruning
    const entry = join(this.#folder, `${sourceHash.slice('sha256:'.length)}-q90-v1.webp`)
    const pin = { entry }
    this.#pins.add(pin)
    const preparing =
      this.#preparing.get(entry) ??
      this.#prepare(entry, { sourceHash, sourcePath }, sourceSizeBytes * MAX_SHARE_OF_SOURCE)
        .catch(() => null)
        .finally(() => this.#preparing.delete(entry))
    this.#preparing.set(entry, preparing)
    const release = () => {
      if (this.#pins.delete(pin)) this.#pruning = this.#pruning.then(() => this.#prune()).catch(() => {})
      return this.#pruning
    }
    return { copy: await preparing, release }
  }

  async #prepare(entry: string, job: UploadJob, maxBytes: number): Promise<UploadCopy | null> {
    const kept = await readEntry(entry).catch(() => null)
    if (kept && kept.sizeBytes <= maxBytes) return kept
    const bytes = await this.#inSlot(() => encodeInWorker(job))
    if (!bytes || bytes.byteLength > maxBytes) return null
    const copy = describeCopy(entry, bytes)
    await mkdir(this.#folder, { recursive: true })
    await replaceFile(entry, bytes)
    // Last, so that an entry that was cut short is never taken for whole.
    await replaceFile(`${entry}.sha256`, copy.hash)
    return copy
  }

  async #inSlot<Result>(work: () => Promise<Result>): Promise<Result> {
    if (this.#encodings < MAX_ENCODINGS) this.#encodings += 1
    else await new Promise<void>((resolve) => this.#waitingForSlot.push(resolve))
    try {
      return await work()
    } finally {
      const next = this.#waitingForSlot.shift()
      if (next) next()
      else this.#encodings -= 1
    }
  }

  /** Those go first that were used longest ago. */
  async #prune(): Promise<void> {
    const paths = (await readdir(this.#folder)).filter((name) => ENTRY_NAME.test(name)).map((name) => join(this.#folder, name))
    const entries = await Promise.all(paths.map(async (path) => ({ path, found: await stat(path) })))
    let [bytes, count] = [entries.reduce((sum, { found }) => sum + found.size, 0), entries.length]
    for (const { path, found } of entries.toSorted((left, right) => left.found.mtimeMs - right.found.mtimeMs)) {
      if (bytes <= this.#limits.bytes && count <= this.#limits.entries) return
      if ([...this.#pins].some(({ entry }) => entry === path)) continue
      await rm(path, { force: true })
      await rm(`${path}.sha256`, { force: true })
      bytes -= found.size
      count -= 1
    }
  }
}

async function readEntry(entry: string): Promise<UploadCopy | null> {
  const copy = describeCopy(entry, await readFile(entry))
  if (copy.hash !== (await readFile(`${entry}.sha256`, 'utf8'))) return null
  await utimes(entry, new Date(), new Date())
  return copy
}

function describeCopy(filePath: string, bytes: Uint8Array): UploadCopy {
  return { filePath, sizeBytes: bytes.byteLength, hash: `sha256:${createHash('sha256').update(bytes).digest('hex')}` }
}

async function replaceFile(path: string, content: Uint8Array | string): Promise<void> {
  const temporary = `${path}.${randomUUID()}.tmp`
  try {
    await writeFile(temporary, content)
    await rename(temporary, path)
  } finally {
    await rm(temporary, { force: true })
  }
}

/** Loading the module here too keeps its native library in memory for as long as the thread needs it. */
async function encodeInWorker(job: UploadJob): Promise<Uint8Array | null> {
  const worker = (await import('./upload-worker')).startUploadWorker()
  const exit = new AbortController()
  worker.once('exit', () => exit.abort())
  try {
    // The time that it takes to load isn't the picture's.
    await once(worker, 'message', { signal: exit.signal })
    worker.postMessage(job)
    const [answer] = await once(worker, 'message', { signal: AbortSignal.any([exit.signal, awakeTimeLimit(ENCODING_LIMIT_MS)]) })
    return (answer as { bytes: Uint8Array | null }).bytes
  } finally {
    await worker.terminate()
  }
}
