import { createHash, randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { mkdir, open, readdir, rename, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'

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
export async function hashFile(filePath: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(filePath, { highWaterMark: CHUNK_BYTES }), hash)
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
  const folder = join(root, 'incoming')
  await mkdir(folder, { recursive: true })
  await removeAbandonedFiles(folder)
  const temporary = join(folder, `${randomUUID()}.tmp`)
  try {
    const { blobHash, sizeBytes } = await writeAndHash(temporary, source)
    if (expectedHash !== undefined && blobHash !== expectedHash) throw new Error(`Asset ${expectedHash} failed its content hash check.`)
    const filePath = blobFilePath(root, blobHash, extension)
    if (!(await isIntact(filePath, blobHash, sizeBytes))) {
      await mkdir(dirname(filePath), { recursive: true })
      await rename(temporary, filePath)
    }
    return { blobHash, sizeBytes, filePath }
  } finally {
    await rm(temporary, { force: true })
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

async function writeAndHash(filePath: string, source: AsyncIterable<Uint8Array>): Promise<{ blobHash: string; sizeBytes: number }> {
  const hash = createHash('sha256')
  let sizeBytes = 0
  const file = await open(filePath, 'wx')
  try {
    for await (const chunk of source) {
      const written = file.writeFile(chunk)
      hash.update(chunk)
      await written
      sizeBytes += chunk.byteLength
    }
    // Otherwise a power cut can leave the final name without the bytes.
    await file.datasync()
  } finally {
    await file.close()
  }
  return { blobHash: `sha256:${hash.digest('hex')}`, sizeBytes }
}

async function isIntact(filePath: string, blobHash: string, sizeBytes: number): Promise<boolean> {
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
