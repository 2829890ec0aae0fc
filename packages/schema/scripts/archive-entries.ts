import { Inflate } from 'fflate'

/** More comes out of an archive than its reader takes. */
export class ArchiveTooLargeError extends Error {}

/** Where an entry's data lies in the archive. */
interface ArchiveEntry {
  method: number
  checksum: number
  compressedSize: number
  headerOffset: number
}

const DIRECTORY_END = 0x06054b50
const DIRECTORY_ENTRY = 0x02014b50
const LOCAL_HEADER = 0x04034b50
const DIRECTORY_END_SIZE = 22
const MAX_COMMENT_SIZE = 0xffff
const WIDE_SIZES = 0x0001
/** Stands for a size that is told in 64 bits elsewhere. */
const SEE_WIDE_SIZE = 0xffffffff
const CHECKSUMS = Uint32Array.from({ length: 256 }, (_, byte) => {
  let checksum = byte
  for (let bit = 0; bit < 8; bit += 1) checksum = (checksum >>> 1) ^ (checksum & 1 ? 0xedb88320 : 0)
  return checksum
})
const STORED = 0
const DEFLATED = 8
/** Deflate makes at most a thousand times as much of it, which is how far a limit can be overshot. */
const INFLATE_STEP = 16 * 1024
/** A block that isn't compressed comes out in one piece, after up to 64 KB. */
const MAX_IDLE_STEPS = 8

/**
 * Reads single entries of a zip archive in memory. What the archive tells of their sizes isn't trusted: the limit holds for
 * all that is really unpacked.
 */
export class ArchiveEntries {
  readonly #bytes: Uint8Array
  readonly #view: DataView
  readonly #entries: ReadonlyMap<string, ArchiveEntry>
  #bytesLeft: number

  /** Throws for anything but a zip archive. */
  constructor(bytes: Uint8Array, maxUnpackedBytes: number) {
    this.#bytes = bytes
    this.#view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    this.#bytesLeft = maxUnpackedBytes
    this.#entries = this.#readDirectory()
  }

  /** Nothing for an entry that the archive lacks. */
  read(name: string): Uint8Array | undefined {
    const entry = this.#entries.get(toEntryKey(name))
    if (!entry) return undefined
    const { method, checksum, compressedSize, headerOffset } = entry
    if (this.#view.getUint32(headerOffset, true) !== LOCAL_HEADER) throw new Error(`The archive is damaged at ${name}.`)
    const start = headerOffset + 30 + this.#view.getUint16(headerOffset + 26, true) + this.#view.getUint16(headerOffset + 28, true)
    const data = this.#bytes.subarray(start, start + compressedSize)
    if (data.length !== compressedSize) throw new Error(`The archive ends inside ${name}.`)
    if (method !== STORED && method !== DEFLATED) throw new Error(`${name} is compressed in an unknown way.`)

    const take = (chunk: Uint8Array) => {
      this.#bytesLeft -= chunk.length
      if (this.#bytesLeft < 0) throw new ArchiveTooLargeError(`The archive unpacks to more than its limit at ${name}.`)
      return chunk
    }
    const unpacked = method === STORED ? take(data) : inflate(data, take)
    if (computeChecksum(unpacked) !== checksum) throw new Error(`${name} is damaged.`)
    return unpacked
  }

  #readDirectory(): Map<string, ArchiveEntry> {
    const view = this.#view
    const end = this.#findDirectoryEnd()
    const entries = new Map<string, ArchiveEntry>()
    let offset = view.getUint32(end + 16, true)
    for (let count = view.getUint16(end + 10, true); count > 0; count -= 1) {
      if (view.getUint32(offset, true) !== DIRECTORY_ENTRY) throw new Error('The directory of the archive is damaged.')
      const nameEnd = offset + 46 + view.getUint16(offset + 28, true)
      const extraEnd = nameEnd + view.getUint16(offset + 30, true)
      // The names that matter here are ASCII.
      const name = String.fromCharCode(...this.#bytes.subarray(offset + 46, nameEnd))
      const sizes = [24, 20, 42].map((field) => view.getUint32(offset + field, true))
      const [, compressedSize = 0, headerOffset = 0] = this.#readWideSizes(sizes, nameEnd, extraEnd)
      const [method, checksum] = [view.getUint16(offset + 10, true), view.getUint32(offset + 16, true)]
      entries.set(toEntryKey(name), { method, checksum, compressedSize, headerOffset })
      offset = extraEnd + view.getUint16(offset + 32, true)
    }
    return entries
  }

  /** Some programs write every size in 64 bits, however small it is. */
  #readWideSizes(sizes: number[], extraStart: number, extraEnd: number): number[] {
    let field = extraStart
    while (field < extraEnd && this.#view.getUint16(field, true) !== WIDE_SIZES) field += 4 + this.#view.getUint16(field + 2, true)
    let wide = field + 4
    return sizes.map((size) => {
      if (size !== SEE_WIDE_SIZE) return size
      wide += 8
      return Number(this.#view.getBigUint64(wide - 8, true))
    })
  }

  /** It stands at the end, before a comment of any length. */
  #findDirectoryEnd(): number {
    const last = this.#bytes.length - DIRECTORY_END_SIZE
    for (let offset = last; offset >= Math.max(0, last - MAX_COMMENT_SIZE); offset -= 1) {
      if (this.#view.getUint32(offset, true) === DIRECTORY_END) return offset
    }
    throw new Error('This is no zip archive.')
  }
}

/** Some programs write "xl\SharedStrings.xml", which office programs take for the same. */
function toEntryKey(name: string): string {
  return name.replaceAll('\\', '/').toLowerCase()
}

/** The entry that a file in the folder refers to. */
export function resolveArchivePath(folder: string, target: string): string {
  const segments: string[] = []
  for (const segment of (target.startsWith('/') ? target : `${folder}/${target}`).split(/[\\/]/u)) {
    if (segment === '..') segments.pop()
    else if (segment !== '' && segment !== '.') segments.push(segment)
  }
  return segments.join('/')
}

function inflate(data: Uint8Array, take: (chunk: Uint8Array) => Uint8Array): Uint8Array {
  const chunks: Uint8Array[] = []
  let idleSteps = 0
  const stream = new Inflate((chunk) => {
    idleSteps = chunk.length > 0 ? 0 : idleSteps + 1
    chunks.push(take(chunk))
  })
  // Behind the end of its stream, an entry may hold anything: each step would copy all of it again.
  for (let start = 0; start < data.length && idleSteps < MAX_IDLE_STEPS; start += INFLATE_STEP) {
    stream.push(data.subarray(start, start + INFLATE_STEP), start + INFLATE_STEP >= data.length)
  }
  const unpacked = new Uint8Array(chunks.reduce((size, chunk) => size + chunk.length, 0))
  let offset = 0
  for (const chunk of chunks) {
    unpacked.set(chunk, offset)
    offset += chunk.length
  }
  return unpacked
}

function computeChecksum(bytes: Uint8Array): number {
  let checksum = -1
  for (const byte of bytes) checksum = (CHECKSUMS[(checksum ^ byte) & 0xff] ?? 0) ^ (checksum >>> 8)
  return ~checksum >>> 0
}
