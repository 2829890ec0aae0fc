import { randomUUID } from 'node:crypto'
import { closeSync, existsSync, fsyncSync, openSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import { DATABASE_FILE_NAME } from '../db'
import { renameSyncWithWindowsRetry } from '../platform/shared-files'

export { DATABASE_FILE_NAME }

/** What SQLite keeps beside a database. The newest rows of a program that was killed lie in the first. */
const LOG_COMPANIONS = ['-wal', '-shm']

export const unifiedDatabasePath = (userDataDir: string) => join(userDataDir, DATABASE_FILE_NAME)

export function rmDatabaseFiles(path: string): void {
  for (const suffix of ['', ...LOG_COMPANIONS, '-journal']) rmSync(path + suffix, { force: true })
}

export function removeCompanions(path: string): void {
  for (const suffix of LOG_COMPANIONS) rmSync(path + suffix, { force: true })
}

export function isDatabasePathTaken(path: string): boolean {
  return ['', ...LOG_COMPANIONS].some((suffix) => existsSync(path + suffix))
}

export function moveFileIfPresent(source: string, destination: string): void {
  if (!existsSync(source)) return
  if (existsSync(destination)) throw new Error(`Refusing to overwrite an existing database recovery file: ${destination}`)
  renameSyncWithWindowsRetry(source, destination)
}

export function moveCompanions(source: string, destination: string): void {
  for (const suffix of LOG_COMPANIONS) moveFileIfPresent(source + suffix, destination + suffix)
}

export function moveDatabaseAside(livePath: string, asidePath: string): void {
  moveFileIfPresent(livePath, asidePath)
  moveCompanions(livePath, asidePath)
}

/** The log goes first, so that the database is never in its place without it. */
export function moveDatabaseBack(asidePath: string, livePath: string): void {
  moveCompanions(asidePath, livePath)
  moveFileIfPresent(asidePath, livePath)
}

/** Before a file gets its final name: after a power cut that name could otherwise stand for an empty one. */
export function flushFile(path: string): void {
  const file = openSync(path, 'r+')
  try {
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}

export function writeJsonFile(path: string, value: unknown): void {
  const temporary = `${path}.${randomUUID()}.tmp`
  try {
    writeFileSync(temporary, `${JSON.stringify(value, null, 2)}\n`, { flag: 'wx', mode: 0o600 })
    flushFile(temporary)
    renameSyncWithWindowsRetry(temporary, path)
  } finally {
    rmSync(temporary, { force: true })
  }
}

/** Undefined for a file that is missing, can't be read or holds no record. */
export function readJsonFile(path: string): JsonRecord | undefined {
  try {
    const value: unknown = JSON.parse(readFileSync(path, 'utf8'))
    return isRecord(value) ? value : undefined
  } catch {
    return undefined
  }
}

/** The paths of the folder's entries whose names match. A missing folder has none. */
export function listMatching(folder: string, pattern: RegExp): string[] {
  return (existsSync(folder) ? readdirSync(folder) : []).filter((name) => pattern.test(name)).map((name) => join(folder, name))
}

export const isSha256 = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)
