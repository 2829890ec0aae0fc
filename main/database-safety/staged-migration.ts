/*
 * Migrates a copy of the verified backup and swaps it in for the live database by renaming, so
 * that an interruption at any step can be finished or undone. A marker file holds the id from
 * which the paths of the staged, displaced and interrupted files are derived. It is written once
 * the staged copy is complete and removed last, so its presence means that a swap may be half
 * done. Reconciling reads that state from the files that exist, and serves both a failed swap and
 * a marker found later.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, rmSync } from 'node:fs'
import { copyFile } from 'node:fs/promises'
import { validateCurrentMigrations } from '../db'
import { renameSyncWithWindowsRetry } from '../platform/shared-files'
import type { BackupFolder } from './backup-folder'
import { backupIntegrityMatches, type DatabaseBackupRecord } from './backups'
import { databaseIsCurrentAndValid, migrateCopy, readDatabase, validateCurrentDatabase } from './database-checks'
import { flushFile, isDatabasePathTaken, moveDatabaseAside, moveDatabaseBack, rmDatabaseFiles, writeJsonFile } from './database-files'
import { backupUnavailable, RecoveryError } from './recovery-error'
import { removeOrphanedMigrationInstallFiles } from './retention'

/**
 * After 'completed' the migrated database is live, and after 'rolled-back' the live one still
 * needs its migration. 'none' means that there was no marker.
 */
export type Reconciliation = 'none' | 'completed' | 'rolled-back'

type InstallPaths = ReturnType<typeof installPaths>

/** True also for a file that is missing or can't be read. Fails for one that a newer version has migrated. */
export function databaseNeedsMigration({ databasePath }: BackupFolder): boolean {
  let validation
  try {
    validation = readDatabase(databasePath, validateCurrentMigrations)
  } catch {
    return true
  }
  // Stands outside the `try`, whose `catch` would turn this refusal into a plain "needs
  // migration".
  if (validation.unsupportedMigrationVersion) throw new RecoveryError('DATABASE_SCHEMA_NEWER_THAN_CLIENT', validation.reason ?? '')
  return !validation.current
}

/** The live file is never migrated: a copy of its backup is, and takes its place when it has passed every check. */
export async function migrateDatabaseOnStagingCopy(folder: BackupFolder, backup: DatabaseBackupRecord | undefined): Promise<void> {
  folder.create()
  removeOrphanedMigrationInstallFiles(folder)
  if (backup && !(await backupIntegrityMatches(folder, backup)))
    throw backupUnavailable('The pre-migration database backup is missing or invalid.')
  // Without a backup, going on is allowed only when there is no live file, so there is nothing to
  // lose.
  if (!backup && existsSync(folder.databasePath))
    throw backupUnavailable('A database migration was requested without a verified safety backup.')

  const installId = randomUUID()
  const paths = installPaths(folder, installId)
  try {
    if (backup) await copyFile(folder.path(backup.databaseFile), paths.staged)
    migrateCopy(paths.staged)
    // The copy is flushed before the marker is written, so that a marker never points to a staged
    // file whose content is still on its way to the disk.
    flushFile(paths.staged)
    writeJsonFile(folder.installAttemptPath, { schemaVersion: 1, installId })
  } catch (error) {
    // The live file hasn't been touched so far, so dropping the copy is all the undoing there is.
    rmDatabaseFiles(paths.staged)
    throw error
  }

  try {
    if (isDatabasePathTaken(paths.displaced)) throw new Error('An unresolved displaced database already exists.')
    swapIn(folder, paths)
  } catch (error) {
    // A swap that failed halfway may still be completed here, and then the first error no longer
    // matters. After a rollback it is thrown, as the migration didn't take place.
    if (reconcileInterruptedMigrationInstall(folder) !== 'completed') throw error
  }
}

export function reconcileInterruptedMigrationInstall(folder: BackupFolder): Reconciliation {
  if (!existsSync(folder.installAttemptPath)) return 'none'
  const attempt = folder.readMigrationInstallAttempt()
  // Without the id nobody can tell which files belong to the install, so nothing is moved and the
  // marker stays.
  if (!attempt) throw backupUnavailable('The interrupted database migration marker is invalid.')
  const { databasePath } = folder
  const paths = installPaths(folder, attempt.installId)
  const hasLive = existsSync(databasePath)

  // The swap was done and just the clearing up is missing.
  if (hasLive && databaseIsCurrentAndValid(databasePath)) {
    finishCompletedMigrationInstall(folder, paths)
    return 'completed'
  }
  // Stopped between the two renames: the old database is already aside and the staged one is not
  // yet in place.
  if (!hasLive && databaseIsCurrentAndValid(paths.staged)) {
    swapIn(folder, paths)
    return 'completed'
  }
  // A live file beside a displaced one is the migrated one that failed its check. It is set aside
  // under a name that counts as an incident snapshot, and the old database returns. With a live
  // file and no displaced one, the swap never began, and dropping the copy is enough.
  if (existsSync(paths.displaced)) {
    if (hasLive && existsSync(paths.interrupted)) throw backupUnavailable('An unresolved interrupted migration database already exists.')
    if (hasLive) moveDatabaseAside(databasePath, paths.interrupted)
    moveDatabaseBack(paths.displaced, databasePath)
  } else if (!hasLive) throw backupUnavailable('The interrupted database migration cannot be completed or rolled back safely.')
  rmDatabaseFiles(paths.staged)
  rmSync(folder.installAttemptPath, { force: true })
  return 'rolled-back'
}

/**
 * The displaced file is deleted only after the new live one has passed its check, as until then it
 * is the way back.
 */
function swapIn(folder: BackupFolder, paths: InstallPaths): void {
  moveDatabaseAside(folder.databasePath, paths.displaced)
  renameSyncWithWindowsRetry(paths.staged, folder.databasePath)
  validateCurrentDatabase(folder.databasePath)
  finishCompletedMigrationInstall(folder, paths)
}

function finishCompletedMigrationInstall(folder: BackupFolder, { staged, displaced }: InstallPaths): void {
  rmDatabaseFiles(staged)
  rmDatabaseFiles(displaced)
  // Last, so that a stop during the deletions leaves the marker and the clearing up is repeated.
  rmSync(folder.installAttemptPath, { force: true })
}

/**
 * The same id gives the same paths, which is how a later start finds the files. The names must
 * keep matching the patterns in `retention.ts`, or leftovers are no longer pruned.
 */
function installPaths(folder: BackupFolder, installId: string) {
  const path = (role: string) => folder.path(`migration-${role}-${installId}.sqlite3`)
  return { staged: path('stage'), displaced: path('displaced'), interrupted: path('interrupted') }
}
