import { createHash } from 'node:crypto'
import { createReadStream, existsSync } from 'node:fs'
import Sqlite, { type Database } from 'better-sqlite3'
import { assertCurrentMigrations, runMigrations } from '../db'
import { flushFile, removeCompanions, rmDatabaseFiles } from './database-files'

/** Where SQLite notes its own version in a file that it writes. */
const LIBRARY_VERSION_BYTES = [96, 100] as const

/** On a connection of its own, which can change nothing. */
export function readDatabase<Result>(path: string, read: (db: Database) => Result): Result {
  return closeAfter(new Sqlite(path, { readonly: true, fileMustExist: true }), read)
}

/** On a connection of its own, with foreign keys enforced. */
export function writeDatabase<Result>(path: string, write: (db: Database) => Result, { create = false } = {}): Result {
  return closeAfter(new Sqlite(path, { fileMustExist: !create }), (db) => {
    db.pragma('foreign_keys = ON')
    return write(db)
  })
}

/**
 * A database that was just migrated has no write-ahead log yet. A write that is killed then leaves a journal, and no read-only
 * connection can open the file until one that may write has played that back.
 */
export function rollBackInterruptedWrite(path: string): void {
  if (existsSync(path) && existsSync(`${path}-journal`)) writeDatabase(path, (db) => db.pragma('schema_version'))
}

export function assertIntegrity(db: Database, check: 'integrity_check' | 'quick_check', subject = 'SQLite integrity check'): void {
  const answer = db.pragma(`main.${check}`, { simple: true })
  if (answer !== 'ok') throw new Error(`${subject} returned: ${String(answer)}`)
}

export function validateSqliteDatabase(path: string): void {
  readDatabase(path, (db) => assertIntegrity(db, 'integrity_check'))
}

export function validateCurrentDatabase(path: string): void {
  readDatabase(path, (db) => {
    assertCurrentMigrations(db)
    assertIntegrity(db, 'integrity_check')
  })
}

export function validateCurrentDatabaseForStartup(path: string): void {
  readDatabase(path, (db) => {
    assertCurrentMigrations(db)
    assertIntegrity(db, 'quick_check', 'SQLite quick check')
  })
}

export function databaseIsCurrentAndValid(path: string): boolean {
  try {
    validateCurrentDatabase(path)
    return true
  } catch {
    return false
  }
}

/** Never byte by byte: the newest rows of a database lie in its log. The copy is checked, on the disk and without companions. */
export async function copyDatabase(sourcePath: string, copyPath: string): Promise<void> {
  rmDatabaseFiles(copyPath)
  const source = new Sqlite(sourcePath, { readonly: true, fileMustExist: true })
  await source.backup(copyPath).finally(() => source.close())
  validateSqliteDatabase(copyPath)
  removeCompanions(copyPath)
  flushFile(copyPath)
}

/** The copy lasts as long as the work. */
export async function withDatabaseCopy<Result>(
  sourcePath: string,
  copyPath: string,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  try {
    await copyDatabase(sourcePath, copyPath)
    return await work()
  } finally {
    rmDatabaseFiles(copyPath)
  }
}

/** Without a write-ahead log, so that all of it is in the one file afterwards. Where there is no file, an empty database is made. */
export function migrateCopy(path: string): void {
  const migrate = (db: Database) => {
    db.pragma('journal_mode = DELETE')
    runMigrations(db)
  }
  writeDatabase(path, migrate, { create: true })
  validateCurrentDatabase(path)
}

/** For a file that `copyDatabase` has made. The same content has the same hash, whichever SQLite made the copy. */
export async function hashSnapshotFile(copyPath: string): Promise<string> {
  const hash = createHash('sha256')
  let isFirst = true
  for await (const chunk of createReadStream(copyPath, { highWaterMark: 1024 * 1024 }) as AsyncIterable<Buffer>) {
    hash.update(isFirst ? chunk.fill(0, ...LIBRARY_VERSION_BYTES) : chunk)
    isFirst = false
  }
  return hash.digest('hex')
}

export function hashDatabaseSnapshot(path: string): Promise<string> {
  const copyPath = `${path}.verification`
  return withDatabaseCopy(path, copyPath, () => hashSnapshotFile(copyPath))
}

function closeAfter<Result>(db: Database, work: (db: Database) => Result): Result {
  try {
    return work(db)
  } finally {
    db.close()
  }
}
