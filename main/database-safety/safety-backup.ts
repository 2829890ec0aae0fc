import { existsSync } from 'node:fs'
import type { BackupFolder } from './backup-folder'
import { createBackup, type DatabaseBackupRecord, isBackupUpToDate, readVerifiedBackup, removeBackupFiles } from './backups'
import { writeJsonFile } from './database-files'
import { backupUnavailable, RecoveryError } from './recovery-error'
import { pruneManagedDatabaseFiles } from './retention'

/** The one backup that protects this start. */
export class SafetyBackup {
  prepared: DatabaseBackupRecord | undefined
  readonly #folder: BackupFolder

  constructor(folder: BackupFolder) {
    this.#folder = folder
  }

  /** The backup of a start that did not finish is used again. */
  async ensure(): Promise<void> {
    if (this.prepared) return
    const attempt = this.#folder.readAttempt()
    if (!attempt) return this.#create()
    this.prepared = await readVerifiedBackup(this.#folder, attempt.backupId)
    if (!this.prepared) throw backupUnavailable('The existing local-data backup is missing or invalid.')
  }

  /** A migration replaces the live database by a copy of the backup, so that must hold all that was done since it was made. */
  async ensureUpToDate(): Promise<void> {
    const folder = this.#folder
    if (existsSync(folder.attemptPath)) {
      const earlier = await readVerifiedBackup(folder, folder.readAttempt()?.backupId)
      if (!earlier) throw backupUnavailable('The original pre-migration database backup is missing or invalid.')
      this.prepared = earlier
      if (await isBackupUpToDate(folder, earlier)) return
    }
    // Should this fail, the earlier one stays prepared: a failure that names no backup can never be repaired.
    await this.#create()
  }

  async #create(): Promise<void> {
    const folder = this.#folder
    folder.create()
    const backup = await createBackup(folder)
    try {
      writeJsonFile(folder.attemptPath, { schemaVersion: 1, backupId: backup.id, targetMigrationVersion: backup.targetMigrationVersion })
    } catch (error) {
      removeBackupFiles(folder, backup.id)
      throw new RecoveryError('DATABASE_BACKUP_FAILED', 'Unable to record the local-data safety backup.', error)
    }
    this.prepared = backup
    pruneManagedDatabaseFiles(folder, 1)
  }
}
