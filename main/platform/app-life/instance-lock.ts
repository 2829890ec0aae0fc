import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { createConnection, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import Database from 'better-sqlite3'

/** The longest path that every system accepts for a local socket. */
const MAX_SOCKET_PATH = 100

/** How long a second start waits for a first one that answers no more because it is about to end. */
const TAKE_OVER_MS = 30_000

/**
 * The right to be the only running program on a user-data folder. It rests on the operating system's lock on a
 * database file, which ends with the process however that ends, and which two processes never get at once.
 */
export class InstanceLock {
  readonly #database: Database.Database
  readonly #server: Server

  private constructor(database: Database.Database, server: Server) {
    this.#database = database
    this.#server = server
  }

  /**
   * Gives null when another process holds the lock and has been told of this start. While the other one is quitting,
   * it answers no more: then this waits for its end and takes over. Throws when that doesn't come.
   */
  static async take(userDataFolder: string, onSecondStart: () => void): Promise<InstanceLock | null> {
    mkdirSync(userDataFolder, { recursive: true })
    // On Windows and macOS a folder answers to its name in any case.
    const folder = realpathSync.native(userDataFolder)
    const giveUpAt = performance.now() + TAKE_OVER_MS
    do {
      const database = lockFile(join(folder, 'instance.lock'))
      if (database) return new InstanceLock(database, listenForSecondStarts(folder, onSecondStart))
      const address = readAddress(folder)
      if (address && (await tellFirstInstance(address, giveUpAt - performance.now()))) return null
      await delay(50 + Math.random() * 50)
    } while (performance.now() < giveUpAt)
    throw new Error('TovanStudio is open already, but does not answer. Close it, or restart the computer, and try again.')
  }

  /** From here on a second start waits for the end of this process instead of handing itself over. */
  stopAnswering(): void {
    this.#server.close()
  }

  release(): void {
    this.stopAnswering()
    this.#database.close()
  }
}

function lockFile(path: string): Database.Database | null {
  const database = new Database(path, { timeout: 0 })
  try {
    database.exec('BEGIN IMMEDIATE')
    return database
  } catch (error) {
    database.close()
    if (error instanceof Database.SqliteError && error.code === 'SQLITE_BUSY') return null
    throw error
  }
}

/** Undefined where the folder's path is too long for a socket. */
function fixedAddress(folder: string): string | undefined {
  const key = createHash('sha256').update(folder).digest('hex').slice(0, 24)
  if (process.platform === 'win32') return `\\\\.\\pipe\\tovan-studio-${key}`
  const inFolder = join(folder, 'instance.sock')
  return Buffer.byteLength(inFolder) <= MAX_SOCKET_PATH ? inFolder : undefined
}

const addressFile = (folder: string) => join(folder, 'instance-address.txt')

/**
 * Other users write into the temporary folder too, so the socket lies in one of its own, whose name only the data folder tells.
 * The next start clears it away.
 */
function makeAddress(folder: string): string {
  const address = join(mkdtempSync(join(tmpdir(), `tovan-lock-p${process.pid}-`)), 'sock')
  writeFileSync(addressFile(folder), address, { mode: 0o600 })
  return address
}

/** Undefined as long as the first instance hasn't noted it. */
function readAddress(folder: string): string | undefined {
  const fixed = fixedAddress(folder)
  return fixed ?? (existsSync(addressFile(folder)) ? readFileSync(addressFile(folder), 'utf8') || undefined : undefined)
}

function listenForSecondStarts(folder: string, onSecondStart: () => void): Server {
  const server = createServer((socket) => {
    socket.on('error', () => {})
    socket.end('told')
    onSecondStart()
  })
  const warn = (error: unknown) => console.warn('[TovanStudio][app] second starts will not be noticed', error)
  server.on('error', warn)
  try {
    const address = fixedAddress(folder) ?? makeAddress(folder)
    // Whoever holds the lock is alone, so a socket that is still there belongs to a process that was killed.
    if (process.platform !== 'win32') rmSync(address, { force: true })
    server.listen(address)
  } catch (error) {
    warn(error)
  }
  server.unref()
  return server
}

/** A first instance that is busy answers late. */
function tellFirstInstance(address: string, limitMs: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = createConnection(address)
    socket.setTimeout(Math.max(limitMs, 1), () => socket.destroy())
    socket.once('data', () => resolve(true))
    socket.once('error', () => resolve(false))
    socket.once('close', () => resolve(false))
  })
}
