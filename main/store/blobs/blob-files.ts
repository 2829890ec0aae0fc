import { createHash, randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { access, type FileHandle, mkdir, open, readdir, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { renameReplacingWithWindowsRetry } from '../../platform/shared-files'

export interface BlobFile {
  blobHash: string
  sizeBytes: number
  filePath: string
}

const CHUNK_BYTES = 256 * 1024
/** A file that is still being written changes all the time. */
const ABANDONED_AFTER_MS = 60 * 60_000

export function blobFilePath(root: string, blobHash: string, extension: string): string {
  const digits = blobHash.slice('sha256:'.length)
  return join(root, 'sha256', digits.slice(0, 2), digits + extension)
}

/** The 64 digits of the file's SHA-256. */
export async function hashFile(filePath: string, signal?: AbortSignal): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(filePath, { highWaterMark: CHUNK_BYTES }), hash, { signal })
  return hash.digest('hex')
}

/** The file's bytes for `storeBlobFile`. The file is opened when they are asked for. */
export async function* readChunks(filePath: string): AsyncGenerator<Uint8Array> {
  yield* createReadStream(filePath, { highWaterMark: CHUNK_BYTES })
}

/**
 * Puts the bytes into the root under the name that their hash gives them. Whatever happens meanwhile, that name never stands
 * for other or fewer bytes, and a damaged file that has it is replaced. With an expected hash, other bytes are refused.
 */
export async function storeBlobFile(
  root: string,
  source: AsyncIterable<Uint8Array>,
  extension = '',
  expectedHash?: string,
): Promise<BlobFile> {
  const incoming = await IncomingFile.open(root)
  try {
    for await (const chunk of source) await incoming.append(chunk)
    if (expectedHash !== undefined && incoming.blobHash !== expectedHash)
      throw new Error(`Asset ${expectedHash} failed its content hash check.`)
    return await incoming.keep(root, extension)
  } finally {
    await incoming.discard()
  }
}

/** As `storeBlobFile`, and writes nothing when the bytes are there already. */
export async function storeBlobBytes(root: string, bytes: Uint8Array, extension: string): Promise<BlobFile> {
  const blobHash = `sha256:${createHash('sha256').update(bytes).digest('hex')}`
  const sizeBytes = bytes.byteLength
  const filePath = blobFilePath(root, blobHash, extension)
  if (await isIntact(filePath, blobHash, sizeBytes)) return { blobHash, sizeBytes, filePath }
  return storeBlobFile(root, splitBytes(bytes), extension)
}

async function* splitBytes(bytes: Uint8Array): AsyncGenerator<Uint8Array> {
  for (let start = 0; start < bytes.byteLength; start += CHUNK_BYTES) yield bytes.subarray(start, start + CHUNK_BYTES)
}

/** Bytes on their way into a root, hashed while they are written. Whoever opens one discards it in the end, kept or not. */
export class IncomingFile {
  readonly #root: string
  readonly path: string
  readonly #file: FileHandle
  #hash = createHash('sha256')
  sizeBytes = 0

  static async open(root: string): Promise<IncomingFile> {
    const folder = join(root, 'incoming')
    await makeFolder(root, folder)
    await removeAbandonedFiles(folder)
    const path = join(folder, `${randomUUID()}.tmp`)
    return new IncomingFile(root, path, await open(path, 'wx'))
  }

  private constructor(root: string, path: string, file: FileHandle) {
    this.#root = root
    this.path = path
    this.#file = file
  }

  /** Of what has been appended so far. */
  get blobHash(): string {
    return `sha256:${this.#hash.copy().digest('hex')}`
  }

  async append(chunk: Uint8Array): Promise<void> {
    const written = this.#write(chunk, this.sizeBytes)
    this.#hash.update(chunk)
    await written
    this.sizeBytes += chunk.byteLength
  }

  async clear(): Promise<void> {
    await this.#file.truncate()
    this.#hash = createHash('sha256')
    this.sizeBytes = 0
  }

  async keep(root: string, extension: string): Promise<BlobFile> {
    const { blobHash, sizeBytes } = this
    // The user has chosen another folder meanwhile, perhaps on another disk.
    if (root !== this.#root) return storeBlobFile(root, readChunks(this.path), extension, blobHash)
    // Otherwise a power cut can leave the final name without the bytes.
    await this.#file.datasync()
    await this.#file.close()
    const filePath = blobFilePath(root, blobHash, extension)
    if (!(await isIntact(filePath, blobHash, sizeBytes))) {
      await makeFolder(root, dirname(filePath))
      await renameReplacingWithWindowsRetry(this.path, filePath)
    }
    return { blobHash, sizeBytes, filePath }
  }

  async discard(): Promise<void> {
    await this.#file.close()
    await rm(this.path, { force: true })
  }

  async #write(chunk: Uint8Array, position: number): Promise<void> {
    for (let done = 0; done < chunk.byteLength; ) {
      done += (await this.#file.write(chunk, done, chunk.byteLength - done, position + done)).bytesWritten
    }
  }
}

/** The root itself is never made. It may have gone with its drive, and what is written where that was is out of reach later. */
async function makeFolder(root: string, folder: string): Promise<void> {
  await access(root)
  await mkdir(folder, { recursive: true })
}

export async function isIntact(filePath: string, blobHash: string, sizeBytes: number): Promise<boolean> {
  try {
    const found = await stat(filePath)
    return found.isFile() && found.size === sizeBytes && `sha256:${await hashFile(filePath)}` === blobHash
  } catch {
    return false
  }
}

/** What a program that was killed left behind. */
async function removeAbandonedFiles(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const path = join(folder, name)
    const found = await stat(path).catch(() => null)
    if (found && found.mtimeMs < Date.now() - ABANDONED_AFTER_MS) await rm(path, { force: true })
  }
}
