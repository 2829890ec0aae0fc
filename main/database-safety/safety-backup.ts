import type { BackupFolder } from './backup-folder'
import { createBackup, type DatabaseBackupRecord, isBackupUpToDate, readVerifiedBackup, removeBackupFiles } from './backups'
import { writeJsonFile } from './database-files'
import { RecoveryError } from './recovery-error'
import { pruneManagedDatabaseFiles } from './retention'

/** The one backup that protects this start. */
export class SafetyBackup {
  prepared: DatabaseBackupRecord | undefined
  readonly #folder: BackupFolder

  constructor(folder: BackupFolder) {
    this.#folder = folder
  }

  /** The backup of a start that did not finish is used again, unless the user has deleted it to make room. */
  async ensure(): Promise<void> {
    this.prepared ??= await this.#readEarlier()
    if (!this.prepared) await this.#create()
  }

  /** A migration replaces the live database by a copy of the backup, so that must hold all that was done since it was made. */
  async ensureUpToDate(): Promise<void> {
    const earlier = await this.#readEarlier()
    this.prepared = earlier ?? this.prepared
    if (earlier && (await isBackupUpToDate(this.#folder, earlier))) return
    // Should this fail, the earlier one stays prepared: a failure that names no backup can never be repaired.
    await this.#create()
  }

  #readEarlier(): Promise<DatabaseBackupRecord | undefined> {
    return readVerifiedBackup(this.#folder, this.#folder.readAttempt()?.backupId)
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
