import { type FileHandle, open } from 'node:fs/promises'
import { crc32 } from 'node:zlib'
import { parseJson } from '#schema/large-json'
import { runInSteps } from '../../platform/run-in-steps'
import { CHUNK_BYTES, type FilePosition, readBytes } from './copy-bytes'

interface Entry {
  size: number
  crc32: number
  /** Where its local header begins. */
  offset: number
}

const END_RECORD_BYTES = 22
const LOCATOR_BYTES = 20
const LONGEST_COMMENT_BYTES = 65_535
const WIDER_32 = 0xffffffff
/** Both are far beyond what a project needs, and little enough for a machine that opens a hostile file. */
const MAX_DIRECTORY_BYTES = 64 * 1024 * 1024
const MAX_JSON_BYTES = 1024 * 1024 * 1024

/**
 * Opens a ZIP archive whose entries are stored as they are, for as long as `read` runs. Whoever made the archive may mean harm:
 * no entry name is ever used as a path, and the entries together hold no more than the file does.
 */
export async function readStoredZip<Result>(filePath: string, read: (zip: StoredZip) => Promise<Result>): Promise<Result> {
  const file = await open(filePath)
  try {
    return await read(new StoredZip(file, await readEntries(file)))
  } catch (error) {
    const isTooDeep = error instanceof RangeError && error.message.includes('call stack')
    throw isTooDeep ? new Error('Invalid package: its records are nested too deeply.', { cause: error }) : error
  } finally {
    await file.close()
  }
}

export class StoredZip {
  readonly #file: FileHandle
  readonly #entries: ReadonlyMap<string, Entry>

  constructor(file: FileHandle, entries: ReadonlyMap<string, Entry>) {
    this.#file = file
    this.#entries = entries
  }

  has(path: string): boolean {
    return this.#entries.has(path)
  }

  async readJson(path: string): Promise<unknown> {
    const entry = this.#require(path)
    if (entry.size > MAX_JSON_BYTES) throw new Error(`Invalid package: ${path} is too large.`)
    const data = await readBytes(await this.#dataOf(path), Buffer.alloc(entry.size))
    if (data.length < entry.size || crc32(data) !== entry.crc32) throw damaged(path)
    try {
      return await runInSteps(parseJson(data))
    } catch (error) {
      throw new Error(`Invalid package: ${path} is not valid JSON.`, { cause: error })
    }
  }

  /** The entry's data, which is no longer than the file, but may be anything. Each chunk lasts until the next one is asked for. */
  async *readChunks(path: string): AsyncGenerator<Uint8Array> {
    const { size } = this.#require(path)
    const { file, position } = await this.#dataOf(path)
    const buffer = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, size))
    for (let start = 0; start < size; start += CHUNK_BYTES) {
      const chunk = await readBytes({ file, position: position + start }, buffer.subarray(0, size - start))
      if (chunk.length === 0) throw damaged(path)
      yield chunk
    }
  }

  #require(path: string): Entry {
    const entry = this.#entries.get(path)
    if (!entry) throw new Error(`Invalid package: ${path} is missing.`)
    return entry
  }

  async #dataOf(path: string): Promise<FilePosition> {
    const { offset } = this.#require(path)
    const header = await readBytes({ file: this.#file, position: offset }, Buffer.alloc(30))
    if (header.length < 30 || header.readUInt32LE(0) !== 0x04034b50) throw damaged(path)
    return { file: this.#file, position: offset + 30 + header.readUInt16LE(26) + header.readUInt16LE(28) }
  }
}

async function readEntries(file: FileHandle): Promise<Map<string, Entry>> {
  const { size: fileSize } = await file.stat()
  const { directory, count } = await readDirectory(file, fileSize)
  const entries = new Map<string, Entry>()
  let [position, total] = [0, 0]
  for (let index = 0; index < count; index += 1) {
    if (directory.length - position < 46 || directory.readUInt32LE(position) !== 0x02014b50) throw invalidDirectory()
    const header = directory.subarray(position)
    const nameEnd = 46 + header.readUInt16LE(28)
    const extraEnd = nameEnd + header.readUInt16LE(30)
    position += extraEnd + header.readUInt16LE(32)
    if (position > directory.length) throw invalidDirectory()
    if (header.readUInt16LE(10) !== 0) throw new Error('Compressed .world entries are not supported in P0.')
    // Stored data is as long as its "compressed" size. The uncompressed one only tells where the 64-bit fields are.
    const [, size, offset] = readWideNumbers(header.subarray(nameEnd, extraEnd), [
      header.readUInt32LE(24),
      header.readUInt32LE(20),
      header.readUInt32LE(42),
    ])
    total += size
    // Entries that share their data would unpack to far more than the file holds.
    if (total > fileSize || offset > fileSize) throw invalidDirectory()
    entries.set(header.toString('utf8', 46, nameEnd), { size, crc32: header.readUInt32LE(16), offset })
  }
  return entries
}

/** The part of the file that lists its entries. */
async function readDirectory(file: FileHandle, fileSize: number): Promise<{ directory: Buffer; count: number }> {
  const tailSize = Math.min(fileSize, LOCATOR_BYTES + END_RECORD_BYTES + LONGEST_COMMENT_BYTES)
  const tail = await readBytes({ file, position: fileSize - tailSize }, Buffer.alloc(tailSize))
  const end = findEndOfCentralDirectory(tail)
  let [count, size, offset] = [tail.readUInt16LE(end + 10), tail.readUInt32LE(end + 12), tail.readUInt32LE(end + 16)]
  const locator = end - LOCATOR_BYTES
  if (locator >= 0 && tail.readUInt32LE(locator) === 0x07064b50) {
    const position = Math.min(Number(tail.readBigUInt64LE(locator + 8)), fileSize)
    const wideEnd = await readBytes({ file, position }, Buffer.alloc(56))
    if (wideEnd.length < 56 || wideEnd.readUInt32LE(0) !== 0x06064b50) throw invalidDirectory()
    ;[count, size, offset] = [32, 40, 48].map((field) => Number(wideEnd.readBigUInt64LE(field))) as [number, number, number]
  }
  if (size > MAX_DIRECTORY_BYTES || offset + size > fileSize) throw invalidDirectory()
  return { directory: await readBytes({ file, position: offset }, Buffer.alloc(size)), count }
}

/** The position of the last end record, which only a comment may follow. */
function findEndOfCentralDirectory(archive: Buffer): number {
  const lowest = Math.max(0, archive.length - END_RECORD_BYTES - LONGEST_COMMENT_BYTES)
  for (let position = archive.length - END_RECORD_BYTES; position >= lowest; position -= 1) {
    if (archive.readUInt32LE(position) === 0x06054b50) return position
  }
  throw new Error('Invalid .world package: missing end of central directory.')
}

/** Replaces each number that didn't fit its 32 bits by the next one of the entry's 64-bit field. */
function readWideNumbers(extra: Buffer, numbers: [number, number, number]): [number, number, number] {
  if (!numbers.includes(WIDER_32)) return numbers
  for (let position = 0; position + 4 <= extra.length; position += 4 + extra.readUInt16LE(position + 2)) {
    if (extra.readUInt16LE(position) !== 1) continue
    let next = position + 4
    return numbers.map((number) => {
      if (number !== WIDER_32) return number
      if (next + 8 > extra.length) throw invalidDirectory()
      next += 8
      return Number(extra.readBigUInt64LE(next - 8))
    }) as [number, number, number]
  }
  return numbers
}

function invalidDirectory(): Error {
  return new Error('Invalid .world package central directory.')
}

function damaged(path: string): Error {
  return new Error(`Invalid package: ${path} is damaged.`)
}
