import { randomUUID } from 'node:crypto'
import { type FileHandle, open, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { crc32 } from 'node:zlib'
import { encodeJson } from '#schema/large-json'
import { runInSteps } from '../../platform/run-in-steps'
import { renameReplacingWithWindowsRetry } from '../../platform/shared-files'
import { copyBytes, writeBytes } from './copy-bytes'

interface Entry {
  name: Buffer
  size: number
  crc32: number
  /** Where its local header begins. */
  offset: number
}

/** Without this flag, other programs read names in a code page of their own. */
const UTF8_NAMES = 0x0800
const LOCAL_HEADER_BYTES = 30
/** Some of them ignore the flag in archives that claim to come from DOS. */
const MADE_ON_UNIX = 0x0300
const READABLE_FILE = 0o100644 * 0x10000
const ZIP64_SIZES_BYTES = 20
/** A field with this value refers to the wider one of the format's 64-bit records. */
const WIDER_16 = 0xffff
const WIDER_32 = 0xffffffff

/**
 * Writes a ZIP archive whose entries are stored as they are. The file gets its name when it is complete: a failure leaves an
 * earlier one of that name alone.
 */
export async function createStoredZip(filePath: string, write: (zip: StoredZipWriter) => Promise<void>): Promise<void> {
  // Not a hidden file: if the program is killed, the user must be able to see what fills the disk.
  const unfinishedPath = join(dirname(filePath), `${randomUUID()}.part`)
  const file = await open(unfinishedPath, 'wx')
  try {
    try {
      const zip = new StoredZipWriter(file)
      await write(zip)
      await zip.finish()
      await file.sync()
    } finally {
      await file.close()
    }
    await renameReplacingWithWindowsRetry(unfinishedPath, filePath)
  } catch (error) {
    await rm(unfinishedPath, { force: true })
    throw error
  }
}

export class StoredZipWriter {
  readonly #file: FileHandle
  readonly #entries: Entry[] = []
  #position = 0

  constructor(file: FileHandle) {
    this.#file = file
  }

  async addJson(path: string, value: unknown): Promise<void> {
    const entry = this.#startEntry(path, 0)
    const chunks: Uint8Array[] = []
    function* encode() {
      for (const chunk of encodeJson(value)) {
        chunks.push(chunk)
        entry.size += chunk.length
        entry.crc32 = crc32(chunk, entry.crc32)
        yield
      }
    }
    await runInSteps(encode())
    this.#addEntry(entry)
    await writeBytes({ file: this.#file, position: entry.offset }, Buffer.concat([localHeader(entry), ...chunks]))
  }

  /** Keeps an entry's place until its value is known, whose text may be no longer than that of `longest`. */
  reserveJson(path: string, longest: unknown): (value: unknown) => Promise<void> {
    const entry = this.#startEntry(path, Buffer.byteLength(JSON.stringify(longest)))
    this.#addEntry(entry)
    return async (value) => {
      const data = Buffer.alloc(entry.size, ' ')
      data.write(JSON.stringify(value))
      entry.crc32 = crc32(data)
      await writeBytes({ file: this.#file, position: entry.offset }, Buffer.concat([localHeader(entry), data]))
    }
  }

  /** Adds a file, provided that its content has this SHA-256 if one is given; answers whether it did. */
  async addFile(path: string, source: FileHandle, sha256?: string): Promise<boolean> {
    const { size } = await source.stat()
    const entry = this.#startEntry(path, size)
    const target = { file: this.#file, position: entry.offset + localHeader(entry).length }
    const copied = await copyBytes({ file: source, position: 0 }, size, target)
    if (sha256 !== undefined && copied.sha256 !== sha256) return false
    entry.crc32 = copied.crc32
    this.#addEntry(entry)
    await writeBytes({ file: this.#file, position: entry.offset }, localHeader(entry))
    return true
  }

  async finish(): Promise<void> {
    const directory = Buffer.concat(this.#entries.map(centralHeader))
    const end = endRecords(this.#entries.length, directory.length, this.#position)
    await writeBytes({ file: this.#file, position: this.#position }, Buffer.concat([directory, end]))
    // A file that was left out again may have been longer than all that came after it.
    await this.#file.truncate(this.#position + directory.length + end.length)
  }

  #startEntry(path: string, size: number): Entry {
    const name = Buffer.from(path)
    if (name.length > WIDER_16) throw new Error(`The name of the package entry "${path}" is too long.`)
    return { name, size, crc32: 0, offset: this.#position }
  }

  #addEntry(entry: Entry): void {
    this.#entries.push(entry)
    this.#position = entry.offset + localHeader(entry).length + entry.size
  }
}

function localHeader({ name, size, crc32 }: Entry): Buffer {
  const isLarge = size >= WIDER_32
  const header = Buffer.alloc(LOCAL_HEADER_BYTES)
  header.writeUInt32LE(0x04034b50, 0)
  header.writeUInt16LE(isLarge ? 45 : 20, 4)
  header.writeUInt16LE(UTF8_NAMES, 6)
  header.writeUInt32LE(crc32, 14)
  header.writeUInt32LE(Math.min(size, WIDER_32), 18)
  header.writeUInt32LE(Math.min(size, WIDER_32), 22)
  header.writeUInt16LE(name.length, 26)
  header.writeUInt16LE(isLarge ? ZIP64_SIZES_BYTES : 0, 28)
  return Buffer.concat([header, name, isLarge ? zip64Field([size, size]) : Buffer.alloc(0)])
}

function centralHeader({ name, size, crc32, offset }: Entry): Buffer {
  const wide = [size, size, offset].filter((value) => value >= WIDER_32)
  const extra = wide.length > 0 ? zip64Field(wide) : Buffer.alloc(0)
  const header = Buffer.alloc(46)
  header.writeUInt32LE(0x02014b50, 0)
  header.writeUInt16LE(MADE_ON_UNIX | (wide.length > 0 ? 45 : 20), 4)
  header.writeUInt16LE(wide.length > 0 ? 45 : 20, 6)
  header.writeUInt16LE(UTF8_NAMES, 8)
  header.writeUInt32LE(crc32, 16)
  header.writeUInt32LE(Math.min(size, WIDER_32), 20)
  header.writeUInt32LE(Math.min(size, WIDER_32), 24)
  header.writeUInt16LE(name.length, 28)
  header.writeUInt16LE(extra.length, 30)
  header.writeUInt32LE(READABLE_FILE, 38)
  header.writeUInt32LE(Math.min(offset, WIDER_32), 42)
  return Buffer.concat([header, name, extra])
}

function zip64Field(values: number[]): Buffer {
  const field = Buffer.alloc(4 + 8 * values.length)
  field.writeUInt16LE(1, 0)
  field.writeUInt16LE(8 * values.length, 2)
  for (const [index, value] of values.entries()) field.writeBigUInt64LE(BigInt(value), 4 + 8 * index)
  return field
}

/** The end record, after the 64-bit ones when a number needs them. */
function endRecords(count: number, size: number, offset: number): Buffer {
  const end = Buffer.alloc(22)
  end.writeUInt32LE(0x06054b50, 0)
  end.writeUInt16LE(Math.min(count, WIDER_16), 8)
  end.writeUInt16LE(Math.min(count, WIDER_16), 10)
  end.writeUInt32LE(Math.min(size, WIDER_32), 12)
  end.writeUInt32LE(Math.min(offset, WIDER_32), 16)
  if (count < WIDER_16 && offset < WIDER_32) return end

  const wide = Buffer.alloc(76)
  wide.writeUInt32LE(0x06064b50, 0)
  wide.writeBigUInt64LE(44n, 4)
  wide.writeUInt16LE(45, 12)
  wide.writeUInt16LE(45, 14)
  for (const [index, value] of [count, count, size, offset].entries()) wide.writeBigUInt64LE(BigInt(value), 24 + 8 * index)
  // Where that record is.
  wide.writeUInt32LE(0x07064b50, 56)
  wide.writeBigUInt64LE(BigInt(offset + size), 64)
  wide.writeUInt32LE(1, 72)
  return Buffer.concat([wide, end])
}
