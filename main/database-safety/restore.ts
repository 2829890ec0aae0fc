/*
 * Swaps a verified copy of a backup into the live database's place so that an interruption at any
 * step can be finished or undone. A marker is on disk from before the live database is touched
 * until the files are settled. Reconciliation derives the file paths from that marker, then
 * decides by which files exist and whether the live one matches the backup. It serves both a later
 * start and a swap that has just failed.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, rmSync } from 'node:fs'
import { copyFile } from 'node:fs/promises'
import { renameSyncWithWindowsRetry } from '../platform/shared-files'
import { type BackupFolder, LOG_PREFIX, type RestoreAttempt } from './backup-folder'
import { backupIntegrityMatches, type DatabaseBackupRecord, databaseMatchesBackup, readBackup } from './backups'
import { validateSqliteDatabase } from './database-checks'
import {
  flushFile,
  isDatabasePathTaken,
  moveCompanions,
  moveDatabaseAside,
  moveDatabaseBack,
  moveFileIfPresent,
  removeCompanions,
  rmDatabaseFiles,
  writeJsonFile,
} from './database-files'
import { pathForKeptLibrary } from './lost-library'
import { RecoveryError } from './recovery-error'
import { pruneIncidentSnapshots, removeOrphanedRestoreFiles } from './retention'
import type { Reconciliation } from './staged-migration'

/** Puts the backup in the live database's place. That one stays in the folder until a start succeeds, or for good. */
export async function restoreBackup(folder: BackupFolder, backup: DatabaseBackupRecord, { keepsReplaced = false } = {}): Promise<void> {
  if (!(await backupIntegrityMatches(folder, backup))) throw new Error('The selected database backup failed its integrity hash check.')
  removeOrphanedRestoreFiles(folder)
  const { databasePath } = folder
  // The marker carries the id and keepsReplaced because reconciliation must arrive at the same
  // paths from it alone.
  const marker = { schemaVersion: 1, backupId: backup.id, restoreId: randomUUID(), keepsReplaced }
  const { copy, failed } = restorePaths(folder, marker)
  if (isDatabasePathTaken(failed)) throw new Error('An unresolved database restore file already exists.')
  try {
    await copyFile(folder.path(backup.databaseFile), copy)
    validateSqliteDatabase(copy)
    removeCompanions(copy)
    flushFile(copy)
    // Written last, once the copy is validated and flushed. Up to here the live database is
    // untouched, so a failure only has to delete the copy.
    writeJsonFile(folder.restoreAttemptPath, marker)
  } catch (error) {
    rmDatabaseFiles(copy)
    throw error
  }

  try {
    // Companions move before the main file, so a main file under the failed name means that they
    // have been moved already.
    moveCompanions(databasePath, failed)
    moveFileIfPresent(databasePath, failed)
    renameSyncWithWindowsRetry(copy, databasePath)
    validateSqliteDatabase(databasePath)
    finishCompletedRestore(folder, copy)
  } catch (error) {
    const outcome = await reconcileInterruptedRestore(folder).catch((cause: unknown) => {
      throw new Error('Database restore failed and automatic rollback could not complete.', { cause })
    })
    // The error may have come after the swap took effect. If the live file matches the backup, the
    // restore counts as done and the error is dropped.
    if (outcome !== 'completed') throw error
  }
}

export async function reconcileInterruptedRestore(folder: BackupFolder): Promise<Reconciliation> {
  if (!existsSync(folder.restoreAttemptPath)) return 'none'
  const marker = folder.readRestoreAttempt()
  if (!marker) throw restoreFailed('The database restore marker is invalid.')
  const { databasePath } = folder
  const { copy, failed, interrupted } = restorePaths(folder, marker)
  // If the backup's record can't be read, no file counts as a match, which leads to a rollback or
  // an error, never to completion.
  const backup = readBackup(folder, marker.backupId)
  const isBackup = async (path: string) => backup !== undefined && databaseMatchesBackup(path, backup)
  // Noted before anything moves, and not updated by the rename below.
  const [hasLive, hasFailed] = [existsSync(databasePath), existsSync(failed)]

  // With neither file there is nothing to roll back to, so the only way is forward with the copy,
  // provided it still matches the backup.
  if (!hasLive && !hasFailed) {
    if (!(await isBackup(copy))) throw restoreFailed('The interrupted database restore cannot be completed or rolled back safely.')
    renameSyncWithWindowsRetry(copy, databasePath)
  }
  if (await isBackup(databasePath)) {
    if (!hasFailed) removeCompanions(failed)
    finishCompletedRestore(folder, copy)
    return 'completed'
  }
  // The live file is not the backup, yet the old database is set aside. The live one has to make
  // way before the old one can return, and is kept under its own name.
  if (hasLive && hasFailed) {
    if (existsSync(interrupted)) throw restoreFailed('An unresolved interrupted database restore already exists.')
    moveDatabaseAside(databasePath, interrupted)
    console.error(`${LOG_PREFIX} Preserved an unexpected restore database.`, { interruptedPath: interrupted })
  }
  // Stopped between moving the old database away and renaming the copy, for example, there is a
  // failed file but no live one, and the old database simply returns here.
  moveDatabaseBack(failed, databasePath)
  endRestore(folder, copy)
  return 'rolled-back'
}

function finishCompletedRestore(folder: BackupFolder, copy: string): void {
  removeCompanions(folder.databasePath)
  endRestore(folder, copy)
  pruneIncidentSnapshots(folder, 1)
}

function endRestore(folder: BackupFolder, copy: string): void {
  rmDatabaseFiles(copy)
  // The marker goes after the copy, so a cleanup that is cut short is picked up again by the next
  // reconciliation.
  rmSync(folder.restoreAttemptPath, { force: true })
}

/** Earlier versions kept these files beside the database. */
function restorePaths(folder: BackupFolder, { backupId, restoreId, keepsReplaced }: RestoreAttempt) {
  // With restoreId "r1" the copy is restore-r1.sqlite3 in the backup folder. Without one, and with
  // backupId "b1", it is the database path followed by ".restore-b1".
  const path = (role: string) => (restoreId ? folder.path(`${role}-${restoreId}.sqlite3`) : `${folder.databasePath}.${role}-${backupId}`)
  return {
    copy: path('restore'),
    failed: restoreId && keepsReplaced ? pathForKeptLibrary(folder, restoreId) : path('failed'),
    interrupted: path('interrupted'),
  }
}

const restoreFailed = (message: string) => new RecoveryError('DATABASE_RESTORE_FAILED', message)
