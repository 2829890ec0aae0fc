import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { LocalSettingsRepository } from '../db'
import { renameSyncWithWindowsRetry } from '../platform/shared-files'
import { FolderBindings } from '../store/folders/folder-bindings'
import { STARTER_PROJECT_INITIALIZED_KEY } from '../store/packages/starter-project'
import type { BackupFolder } from './backup-folder'
import { backupIntegrityMatches, type DatabaseBackupRecord, holdsWork, listBackups } from './backups'
import { assertIntegrity, migrateCopy, readDatabase, writeDatabase } from './database-checks'
import { flushFile, listMatching, moveDatabaseAside, moveDatabaseBack, rmDatabaseFiles } from './database-files'
import { type KnownFolder, readFoldersOfLibrary, readKnownFolders } from './known-folders'

/** Never removed by the program: the user's work may yet be read from one of these. */
const KEPT_LIBRARY = /^damaged-[0-9a-f-]{36}\.sqlite3$/

/** There is no file, or one without a single table. */
export function isLibraryMissing({ databasePath }: BackupFolder): boolean {
  if (!existsSync(databasePath)) return true
  try {
    return readDatabase(databasePath, (db) => db.prepare('SELECT count(*) FROM sqlite_master').pluck().get() === 0)
  } catch {
    return false
  }
}

/** Its content can't be read, as opposed to a file that is locked, out of reach or too new. */
export function isLibraryDamaged({ databasePath }: BackupFolder): boolean {
  if (!existsSync(databasePath)) return false
  try {
    readDatabase(databasePath, (db) => assertIntegrity(db, 'quick_check'))
    return false
  } catch (error) {
    const code = error instanceof Error && 'code' in error ? String(error.code) : undefined
    return code === undefined || /^SQLITE_(CORRUPT|NOTADB)/.test(code)
  }
}

/** A library that isn't there where one has been is lost. Otherwise this is the first start. */
export function hasHadLibrary(folder: BackupFolder): boolean {
  return readKnownFolders(folder).length > 0 || listBackups(folder).length > 0 || keptLibraries(folder).length > 0
}

/** The newest that is as it was made. One without any work of the user's is the last choice. */
export async function findBackupOfWork(folder: BackupFolder): Promise<DatabaseBackupRecord | undefined> {
  const backups = listBackups(folder).map((backup) => ({ backup, isFull: holdsWork(folder, backup) }))
  for (const { backup } of backups.toSorted((one, other) => Number(other.isFull) - Number(one.isFull))) {
    if (await backupIntegrityMatches(folder, backup)) return backup
  }
  return undefined
}

/** Where the user's files are, as the last start noted it, or else what is left of a library says. */
export function findWorkspaceFolders(folder: BackupFolder): KnownFolder[] {
  const backups = listBackups(folder).map(({ databaseFile }) => folder.path(databaseFile))
  const sources = [() => readKnownFolders(folder), ...[folder.databasePath, ...backups].map((path) => () => readFoldersOfLibrary(path))]
  for (const read of sources) {
    const folders = read()
    if (folders.length > 0) return folders
  }
  return []
}

export function pathForKeptLibrary(folder: BackupFolder, id: string = randomUUID()): string {
  return folder.path(`damaged-${id}.sqlite3`)
}

/** An empty library that knows the user's folders, from which the next start fills it. The old file is kept. */
export function startNewLibrary(folder: BackupFolder): void {
  const { databasePath } = folder
  const folders = findWorkspaceFolders(folder)
  folder.create()
  const [staged, kept] = [folder.path(`migration-stage-${randomUUID()}.sqlite3`), pathForKeptLibrary(folder)]
  try {
    migrateCopy(staged)
    writeDatabase(staged, (db) => {
      const bindings = new FolderBindings(db)
      for (const { userId, folderPath } of folders) bindings.setFolderPath(userId, folderPath)
      // The sample project lies in the folder, or the user has deleted it.
      if (folders.length > 0) new LocalSettingsRepository(db).setJson(STARTER_PROJECT_INITIALIZED_KEY, true)
    })
    flushFile(staged)
    moveDatabaseAside(databasePath, kept)
    try {
      renameSyncWithWindowsRetry(staged, databasePath)
    } catch (error) {
      moveDatabaseBack(kept, databasePath)
      throw error
    }
  } finally {
    rmDatabaseFiles(staged)
  }
}

const keptLibraries = (folder: BackupFolder) => listMatching(folder.backupRoot, KEPT_LIBRARY)
