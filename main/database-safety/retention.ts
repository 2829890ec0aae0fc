/*
 * Deletes the files that starts, migrations and restores leave behind, picking them by the exact
 * shape of their names. The marker files of unfinished work decide what may go: while one exists,
 * the files it could need to finish or roll back stay. The deleting itself runs inside the
 * folder's `tidy`, so pruning is a side task of the work that calls it.
 */
import { existsSync, statSync } from 'node:fs'
import type { BackupFolder } from './backup-folder'
import { holdsWork, listBackups, removeBackupFiles } from './backups'
import { listMatching, rmDatabaseFiles } from './database-files'

const INSTALL_FILE = /^migration-(stage|displaced)-[0-9a-f-]{36}\.sqlite3$/
const RESTORE_FILE = /^restore-[0-9a-f-]{36}\.sqlite3$/
/**
 * The suffixes match too, so a side file is found even when its database is already gone.
 */
const UNFINISHED_BACKUP = /^[0-9a-f-]{36}\.sqlite3\.tmp(-wal|-shm|-journal)?$/
const SNAPSHOT = /^(failed|interrupted|migration-interrupted)-[0-9a-f-]{36}\.sqlite3$/
const EARLIER_SNAPSHOT = /^tovan-studio\.sqlite3\.(failed|interrupted)-[0-9a-f-]{36}$/

/** Keeps the backups that a marker names, or else the newest, and so many databases that were set aside. Never fails. */
export function pruneManagedDatabaseFiles(folder: BackupFolder, snapshotCount: number): void {
  folder.tidy('Failed to prune old completed backups.', () => {
    // A marker that is missing or names no backup adds nothing. The same id may come up twice,
    // which does no harm to a lookup.
    const named = [folder.readAttempt(), folder.readMigrationFailure(), folder.readRestoreAttempt()].flatMap(
      (marker) => marker?.backupId ?? [],
    )
    const backups = listBackups(folder)
    // Taking the first as the newest relies on the order of `listBackups`. With C, B and A from
    // new to old, no marker, and work only in B and A, C is kept here, B is added below, and A is
    // removed.
    const kept = named.length > 0 ? backups.filter(({ id }) => named.includes(id)) : backups.slice(0, 1)
    // An empty one never takes the place of the user's work.
    if (!kept.some((backup) => holdsWork(folder, backup))) kept.push(...backups.filter((backup) => holdsWork(folder, backup)).slice(0, 1))
    for (const backup of backups) if (!kept.includes(backup)) removeBackupFiles(folder, backup.id)
    // A staged or displaced file may hold the database that an interrupted install still has to
    // put in place, so one marker of the three is enough to keep them all.
    if (![folder.installAttemptPath, folder.restoreAttemptPath, folder.attemptPath].some((path) => existsSync(path))) {
      for (const pattern of [INSTALL_FILE, RESTORE_FILE, UNFINISHED_BACKUP]) removeMatching(folder, pattern)
    }
  })
  pruneIncidentSnapshots(folder, snapshotCount)
}

/** Never fails. */
export function pruneIncidentSnapshots(folder: BackupFolder, maximum: number): void {
  if (existsSync(folder.restoreAttemptPath)) return
  folder.tidy('Failed to prune old completed backups.', () => {
    const snapshots = [...listMatching(folder.backupRoot, SNAPSHOT), ...listMatching(folder.userDataDir, EARLIER_SNAPSHOT)]
    // Both folders share one limit, counted from the newest: with a maximum of 1 and three
    // snapshots, the two older ones go.
    snapshots.sort((one, other) => statSync(other).mtimeMs - statSync(one).mtimeMs)
    for (const path of snapshots.slice(maximum)) rmDatabaseFiles(path)
  })
}

/**
 * Must run before a new install writes its marker, since from then on leftovers of earlier
 * installs are kept too.
 */
export function removeOrphanedMigrationInstallFiles(folder: BackupFolder): void {
  if (!existsSync(folder.installAttemptPath)) removeMatching(folder, INSTALL_FILE)
}

export function removeOrphanedRestoreFiles(folder: BackupFolder): void {
  if (!existsSync(folder.restoreAttemptPath)) removeMatching(folder, RESTORE_FILE)
}

function removeMatching(folder: BackupFolder, pattern: RegExp): void {
  for (const path of listMatching(folder.backupRoot, pattern)) rmDatabaseFiles(path)
}
