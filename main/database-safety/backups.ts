import { randomUUID } from 'node:crypto'
import { rmSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import type { DatabaseBackupSummary } from '#bridge/database-recovery'
import type { JsonRecord } from '#schema/record-reading'
import { renameSyncWithWindowsRetry } from '../platform/shared-files'
import { hashFile } from '../store/blobs/blob-files'
import { STARTER_PROJECT_ID_KEY } from '../store/packages/starter-project'
import { type BackupFolder, currentMigrationVersion, isBackupId } from './backup-folder'
import { copyDatabase, hashDatabaseSnapshot, hashSnapshotFile, readDatabase, validateSqliteDatabase } from './database-checks'
import { isSha256, listMatching, readJsonFile, removeCompanions, rmDatabaseFiles, writeJsonFile } from './database-files'
import { RecoveryError } from './recovery-error'

export interface DatabaseBackupRecord extends DatabaseBackupSummary {
  databaseFile: string
  sha256: string
}

export function toBackupSummary({ databaseFile: _file, sha256: _hash, ...summary }: DatabaseBackupRecord): DatabaseBackupSummary {
  return summary
}

const FIND_WORK = `SELECT EXISTS (SELECT 1 FROM worlds) OR EXISTS (SELECT 1 FROM projects WHERE id NOT IN (
  SELECT json_extract(value_json, '$') FROM local_settings WHERE key = '${STARTER_PROJECT_ID_KEY}' AND json_valid(value_json)))`

/** After a failure nothing of it is left. */
export async function createBackup(folder: BackupFolder): Promise<DatabaseBackupRecord> {
  const id = randomUUID()
  const databaseFile = `${id}.sqlite3`
  const [path, temporary] = [folder.path(databaseFile), folder.path(`${databaseFile}.tmp`)]
  try {
    await copyDatabase(folder.databasePath, temporary)
    renameSyncWithWindowsRetry(temporary, path)
    const record = {
      id,
      createdAt: new Date().toISOString(),
      migrationAppVersion: folder.appVersion,
      targetMigrationVersion: currentMigrationVersion(),
      sizeBytes: statSync(path).size,
      databaseFile,
      sha256: await hashFile(path),
    }
    writeJsonFile(folder.path(`${id}.json`), record)
    return record
  } catch (error) {
    rmDatabaseFiles(temporary)
    removeBackupFiles(folder, id)
    throw new RecoveryError('DATABASE_BACKUP_FAILED', 'Unable to create the pre-migration database backup.', error)
  }
}

export function removeBackupFiles(folder: BackupFolder, id: string): void {
  rmDatabaseFiles(folder.path(`${id}.sqlite3`))
  rmSync(folder.path(`${id}.json`), { force: true })
}

export function readBackup(folder: BackupFolder, id: string | null | undefined): DatabaseBackupRecord | undefined {
  const record = isBackupId(id) ? readJsonFile(folder.path(`${id}.json`)) : undefined
  return record && record.id === id && isBackupRecord(record) ? record : undefined
}

/** The newest first. */
export function listBackups(folder: BackupFolder): DatabaseBackupRecord[] {
  return listMatching(folder.backupRoot, /\.json$/)
    .flatMap((path) => readBackup(folder, basename(path, '.json')) ?? [])
    .sort((one, other) => other.createdAt.localeCompare(one.createdAt))
}

/** Undefined unless its copy is as it was made. */
export async function readVerifiedBackup(folder: BackupFolder, id: string | null | undefined): Promise<DatabaseBackupRecord | undefined> {
  const backup = readBackup(folder, id)
  return backup && (await backupIntegrityMatches(folder, backup)) ? backup : undefined
}

export function backupIntegrityMatches(folder: BackupFolder, backup: DatabaseBackupRecord): Promise<boolean> {
  const path = folder.path(backup.databaseFile)
  return databaseMatchesBackup(path, backup).finally(() => removeCompanions(path))
}

/** Any world, or a project besides the sample one. */
export function holdsWork(folder: BackupFolder, { databaseFile }: DatabaseBackupRecord): boolean {
  const path = folder.path(databaseFile)
  try {
    return readDatabase(path, (db) => db.prepare(FIND_WORK).pluck().get() === 1)
  } catch {
    return false
  } finally {
    removeCompanions(path)
  }
}

/** Byte for byte. */
export async function databaseMatchesBackup(path: string, { sizeBytes, sha256 }: DatabaseBackupRecord): Promise<boolean> {
  try {
    if (statSync(path).size !== sizeBytes || (await hashFile(path)) !== sha256) return false
    validateSqliteDatabase(path)
    return true
  } catch {
    return false
  }
}

/** Whether nothing was written to the live database since the backup was made. */
export async function isBackupUpToDate(folder: BackupFolder, backup: DatabaseBackupRecord): Promise<boolean> {
  const live = await hashDatabaseSnapshot(folder.databasePath).catch(() => undefined)
  return live === (await hashSnapshotFile(folder.path(backup.databaseFile)))
}

function isBackupRecord(record: JsonRecord): record is JsonRecord & DatabaseBackupRecord {
  const { id, databaseFile, createdAt, migrationAppVersion, targetMigrationVersion, sizeBytes, sha256 } = record
  return (
    databaseFile === `${String(id)}.sqlite3` &&
    typeof createdAt === 'string' &&
    !Number.isNaN(Date.parse(createdAt)) &&
    [migrationAppVersion, targetMigrationVersion].every((text) => typeof text === 'string' && text !== '') &&
    Number.isSafeInteger(sizeBytes) &&
    Number(sizeBytes) > 0 &&
    isSha256(sha256)
  )
}
