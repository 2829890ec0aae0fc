const SIGNATURE = [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1]
/** Greater numbers mean that no sector follows. */
const LAST_SECTOR = 0xfffffffa
const HEADER_TABLE_SECTORS = 109
const HEADER_TABLE_OFFSET = 76
const ENTRY_SIZE = 128
const NO_ENTRY = 0xffffffff
const STREAM = 2

interface DirectoryEntry {
  name: string
  isStream: boolean
  /** The entries beside it, then the first one inside it. */
  siblings: number[]
  child: number
  firstSector: number
  size: number
}

/** A file of many streams, cut into sectors that are chained through a table: the container of older office documents. */
export class CompoundFile {
  readonly #bytes: Buffer
  readonly #sectorSize: number
  readonly #tableSectors: number[]
  readonly #entries: DirectoryEntry[]

  /** Throws for other and damaged files. */
  constructor(bytes: Uint8Array) {
    const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    if (!isCompoundFile(file)) throw new Error('This is no Word document.')
    this.#bytes = file
    this.#sectorSize = 1 << file.readUInt16LE(30)
    if (![512, 4096].includes(this.#sectorSize)) throw new Error('The document is damaged.')
    this.#tableSectors = this.#listTableSectors()
    const directory = this.#readChain(file.readUInt32LE(48))
    this.#entries = Array.from({ length: Math.floor(directory.length / ENTRY_SIZE) }, (_, index) =>
      readEntry(directory.subarray(index * ENTRY_SIZE, (index + 1) * ENTRY_SIZE)),
    )
  }

  /** Streams inside embedded documents don't count. Writers differ in the case of names. */
  readStream(name: string): Buffer | undefined {
    const stream = this.#listRootEntries().find((entry) => entry.isStream && entry.name.toLowerCase() === name.toLowerCase())
    if (!stream) return undefined
    const isSmall = stream.size < this.#bytes.readUInt32LE(56)
    return (isSmall ? this.#readSmallChain(stream.firstSector) : this.#readChain(stream.firstSector)).subarray(0, stream.size)
  }

  /** They form a tree, which a damaged file may have closed to a ring. */
  #listRootEntries(): DirectoryEntry[] {
    const seen = new Set<number>()
    const waiting = [this.#entries[0]?.child ?? NO_ENTRY]
    for (let index = waiting.pop(); index !== undefined; index = waiting.pop()) {
      const entry = this.#entries[index]
      if (!entry || seen.has(index)) continue
      seen.add(index)
      waiting.push(...entry.siblings)
    }
    return [...seen].flatMap((index) => this.#entries[index] ?? [])
  }

  /** The header names the first sectors of the table, and further sectors the rest. */
  #listTableSectors(): number[] {
    const sectors = readNumbers(this.#bytes.subarray(HEADER_TABLE_OFFSET, HEADER_TABLE_OFFSET + HEADER_TABLE_SECTORS * 4))
    let next = this.#bytes.readUInt32LE(68)
    for (let count = 0; next < LAST_SECTOR; count += 1) {
      this.#assertEnds(count)
      const numbers = readNumbers(this.#readSector(next))
      next = numbers.pop() ?? NO_ENTRY
      sectors.push(...numbers)
    }
    return sectors
  }

  #readChain(first: number): Buffer {
    const sectors: Buffer[] = []
    for (let sector = first; sector < LAST_SECTOR; sector = this.#findNext(sector)) {
      this.#assertEnds(sectors.length)
      sectors.push(this.#readSector(sector))
    }
    return Buffer.concat(sectors)
  }

  /** Small streams share the sectors of the root entry's stream and have a table of their own. */
  #readSmallChain(first: number): Buffer {
    const size = 1 << this.#bytes.readUInt16LE(32)
    const shared = this.#readChain(this.#entries[0]?.firstSector ?? NO_ENTRY)
    const table = this.#readChain(this.#bytes.readUInt32LE(60))
    const sectors: Buffer[] = []
    for (let sector = first; sector < LAST_SECTOR; sector = table.readUInt32LE(sector * 4)) {
      this.#assertEnds((sectors.length * size) / this.#sectorSize)
      sectors.push(shared.subarray(sector * size, (sector + 1) * size))
    }
    return Buffer.concat(sectors)
  }

  #findNext(sector: number): number {
    const perSector = this.#sectorSize / 4
    const table = this.#readSector(this.#tableSectors[Math.floor(sector / perSector)] ?? NO_ENTRY)
    return table.readUInt32LE((sector % perSector) * 4)
  }

  #readSector(sector: number): Buffer {
    const start = (sector + 1) * this.#sectorSize
    if (start >= this.#bytes.length) throw new Error('The document breaks off.')
    return this.#bytes.subarray(start, start + this.#sectorSize)
  }

  /** A chain that is longer than the file runs in circles. */
  #assertEnds(sectorCount: number): void {
    if (sectorCount * this.#sectorSize > this.#bytes.length) throw new Error('The document is damaged.')
  }
}

export function isCompoundFile(bytes: Uint8Array): boolean {
  return SIGNATURE.every((byte, position) => bytes[position] === byte)
}

function readEntry(entry: Buffer): DirectoryEntry {
  return {
    name: entry.toString('utf16le', 0, Math.max(0, Math.min(entry.readUInt16LE(64), 64) - 2)),
    isStream: entry.readUInt8(66) === STREAM,
    siblings: [entry.readUInt32LE(68), entry.readUInt32LE(72)],
    child: entry.readUInt32LE(76),
    firstSector: entry.readUInt32LE(116),
    size: entry.readUInt32LE(120),
  }
}

function readNumbers(bytes: Buffer): number[] {
  return Array.from({ length: Math.floor(bytes.length / 4) }, (_, index) => bytes.readUInt32LE(index * 4))
}
