import { randomUUID } from 'node:crypto'
import { existsSync, rmSync } from 'node:fs'
import type { DatabaseErrorCode, DatabaseFailureStage, DatabaseRecoveryState } from '#bridge/database-recovery'
import { isOneOf } from '#schema/record-reading'
import {
  BackupFolder,
  currentMigrationVersion,
  type Incident,
  isSwapPending,
  LOG_PREFIX,
  type MigrationFailureRecord,
} from './backup-folder'
import { backupIntegrityMatches, databaseMatchesBackup, listBackups, readVerifiedBackup, toBackupSummary } from './backups'
import {
  databaseIsCurrentAndValid,
  rollBackInterruptedWrite,
  validateCurrentDatabase,
  validateCurrentDatabaseForStartup,
} from './database-checks'
import { writeJsonFile } from './database-files'
import { readKnownFolders } from './known-folders'
import { knownAutomaticRepair } from './known-repair'
import { findBackupOfWork, findWorkspaceFolders, hasHadLibrary, isLibraryDamaged, isLibraryMissing, startNewLibrary } from './lost-library'
import { backupUnavailable, errorReason, libraryMissing, RecoveryError } from './recovery-error'
import { reconcileInterruptedRestore, restoreBackup } from './restore'
import { pruneManagedDatabaseFiles } from './retention'
import { SafetyBackup } from './safety-backup'
import { databaseNeedsMigration, migrateDatabaseOnStagingCopy, reconcileInterruptedMigrationInstall } from './staged-migration'

type KeptState = Pick<DatabaseRecoveryState, 'status' | 'errorCode' | 'backup' | 'canRestore' | 'failureStage' | 'incidentId'>

interface Options {
  userDataDir: string
  appVersion: string
  canUseIsolatedDevelopmentData?: boolean
}

const HEALTHY: KeptState = { status: 'healthy', errorCode: null, backup: null, canRestore: false, failureStage: null, incidentId: null }
const NEWER = 'DATABASE_SCHEMA_NEWER_THAN_CLIENT'
const LOSSES = ['DATABASE_DAMAGED', 'DATABASE_MISSING'] as const

/** Guards the database at every start, and knows what can be done after one that failed. Its callers run one step at a time. */
export class DatabaseMigrationRecoveryService {
  readonly #folder: BackupFolder
  readonly #safety: SafetyBackup
  readonly #canUseIsolatedDevelopmentData: boolean
  #state = HEALTHY
  #isLost = false
  /** Goes into the next failure record, so that a known repair is tried only once. */
  #automaticRepairVersion: string | undefined

  constructor({ userDataDir, appVersion, canUseIsolatedDevelopmentData = false }: Options) {
    this.#folder = new BackupFolder(userDataDir, appVersion)
    this.#safety = new SafetyBackup(this.#folder)
    this.#canUseIsolatedDevelopmentData = canUseIsolatedDevelopmentData
  }

  getState(): DatabaseRecoveryState {
    const { status, failureStage, errorCode } = this.#state
    const isRepairable = isOneOf(['DATABASE_MIGRATION_FAILED', 'DATABASE_MIGRATION_RETRY_BLOCKED'], errorCode)
    return {
      ...structuredClone(this.#state),
      currentAppVersion: this.#folder.appVersion,
      currentTargetMigrationVersion: currentMigrationVersion(),
      canUseIsolatedDevelopmentData: this.#canUseIsolatedDevelopmentData,
      canRetry: status === 'failed' && failureStage === 'schema_migration' && this.#safety.prepared !== undefined && isRepairable,
      isLost: this.#isLost,
      workspaceFolder: this.#isLost ? (findWorkspaceFolders(this.#folder)[0]?.folderPath ?? null) : null,
    }
  }

  getBackupRoot(): string {
    return this.#folder.create()
  }

  /**
   * Before anything else looks for a library: where one has been, an older edition's must not take its place. False when it
   * is gone; the state says so.
   */
  async findLibrary(): Promise<boolean> {
    const folder = this.#folder
    if (isSwapPending(folder.userDataDir) || readKnownFolders(folder).length === 0 || !isLibraryMissing(folder)) return true
    await this.recordMigrationFailure(libraryMissing(), 'backup')
    return false
  }

  /** False when the database could not be brought to the present schema; the state says why. */
  async migrateDatabase(): Promise<boolean> {
    let stage: 'backup' | 'schema_migration' = 'backup'
    try {
      if (!(await this.#prepareForMigrations())) return false
      stage = 'schema_migration'
      if (databaseNeedsMigration(this.#folder)) await migrateDatabaseOnStagingCopy(this.#folder, this.#safety.prepared)
      else validateCurrentDatabaseForStartup(this.#folder.databasePath)
      return true
    } catch (error) {
      await this.recordMigrationFailure(error, error instanceof RecoveryError && error.recoveryCode === NEWER ? 'schema_migration' : stage)
      return false
    }
  }

  /** For whoever is about to write into the live database during the start. */
  ensureSafetyBackup(): Promise<void> {
    return this.#safety.ensure()
  }

  /** The newest first, each verified when it is asked for. */
  async *verifiedBackupPaths(): AsyncIterable<string> {
    for (const backup of listBackups(this.#folder)) {
      if (await backupIntegrityMatches(this.#folder, backup)) yield this.#folder.path(backup.databaseFile)
    }
  }

  /** The store has started on the database, so nothing needs undoing any more. */
  completeMigrations(): void {
    const folder = this.#folder
    for (const path of [folder.attemptPath, folder.installAttemptPath, folder.failurePath]) {
      folder.tidy('Failed to clear completed marker.', () => rmSync(path, { force: true }), { path })
    }
    pruneManagedDatabaseFiles(folder, 0)
    this.#safety.prepared = undefined
    this.#state = HEALTHY
  }

  /** At the user's request only. The program has to start again after it. */
  async retryFailedMigration(): Promise<boolean> {
    if (!this.getState().canRetry) return false
    const folder = this.#folder
    this.#state = { ...this.#state, status: 'repairing', canRestore: false }
    try {
      // A repair that was cut short may have made a newer backup than the failure names.
      const original = await readVerifiedBackup(folder, folder.readAttempt()?.backupId)
      if (!original) throw backupUnavailable('The original migration backup cannot be verified.')
      this.#safety.prepared = original
      await reconcileInterruptedRestore(folder)
      reconcileInterruptedMigrationInstall(folder)
      if (databaseNeedsMigration(folder)) {
        if (existsSync(folder.databasePath)) await this.#safety.ensureUpToDate()
        await migrateDatabaseOnStagingCopy(folder, this.#safety.prepared)
      } else validateCurrentDatabase(folder.databasePath)
      rmSync(folder.failurePath, { force: true })
      this.#state = { ...this.#state, errorCode: null }
      return true
    } catch (error) {
      await this.recordMigrationFailure(error)
      return false
    }
  }

  /** For a lost library only. The program has to start again after it. */
  startNewLibrary(): void {
    if (!this.#isLost) throw new Error('The library is not lost.')
    startNewLibrary(this.#folder)
  }

  /** Never fails: the state that it answers tells the outcome. */
  async restorePreparedBackup(): Promise<DatabaseRecoveryState> {
    const backup = this.#safety.prepared
    if (!this.#state.canRestore || !backup) return this.getState()
    this.#state = { ...this.#state, status: 'restoring', errorCode: null, canRestore: false, failureStage: 'schema_migration' }
    try {
      await restoreBackup(this.#folder, backup, { keepsReplaced: this.#isLost })
      this.#state = { ...this.#state, status: 'restored' }
    } catch (error) {
      const incident = this.#report('Database restore failed.', error, 'schema_migration', 'DATABASE_RESTORE_FAILED')
      this.#fail(incident, { showsBackup: true, canRestore: await backupIntegrityMatches(this.#folder, backup).catch(() => false) })
    }
    return this.getState()
  }

  async recordMigrationFailure(error: unknown, stage: 'schema_migration' | 'backup' = 'schema_migration'): Promise<void> {
    if (await this.#recordLoss(error, stage)) return
    const usualCode = stage === 'backup' ? 'DATABASE_BACKUP_FAILED' : 'DATABASE_MIGRATION_FAILED'
    const errorCode = error instanceof RecoveryError ? error.recoveryCode : usualCode
    const incident = this.#report('Database startup failed.', error, stage, errorCode)
    if (stage === 'schema_migration') {
      try {
        this.#writeFailure({ ...incident, stage }, this.#automaticRepairVersion)
      } catch (writeError) {
        console.error(`${LOG_PREFIX} Failed to persist migration failure state.`, writeError)
        this.#folder.appendDiagnostic({ ...incident, errorCode: 'DATABASE_BACKUP_UNAVAILABLE', reason: errorReason(writeError) })
      }
    }
    const canRestore = stage === 'schema_migration' && errorCode !== NEWER && errorCode !== 'DATABASE_BACKUP_UNAVAILABLE'
    this.#fail(incident, { showsBackup: errorCode !== NEWER, canRestore })
  }

  async recordStartupFailure(error: unknown, stage: 'data_adoption' | 'runtime_initialization'): Promise<void> {
    if (await this.#recordLoss(error, stage)) return
    const incident = this.#report('Database runtime startup failed.', error, stage, 'DATABASE_STARTUP_FAILED')
    const canRestore = stage === 'runtime_initialization' && this.#safety.prepared !== undefined
    try {
      if (canRestore) this.#writeFailure({ ...incident, stage })
    } catch (writeError) {
      console.error(`${LOG_PREFIX} Failed to persist runtime failure state.`, writeError)
    }
    this.#fail(incident, { showsBackup: canRestore, canRestore })
  }

  /** False when an earlier failure keeps this start from trying again. */
  async #prepareForMigrations(): Promise<boolean> {
    const folder = this.#folder
    rollBackInterruptedWrite(folder.databasePath)
    await reconcileInterruptedRestore(folder)
    reconcileInterruptedMigrationInstall(folder)
    if (isLibraryMissing(folder) && hasHadLibrary(folder)) throw libraryMissing()
    if (!existsSync(folder.databasePath)) return true

    const failure = folder.readMigrationFailure()
    if (!failure && existsSync(folder.failurePath)) throw backupUnavailable('The previous migration failure marker is invalid.')
    this.#automaticRepairVersion = failure?.automaticRepairVersion
    // Another version may well succeed where this one failed.
    const isOwnFailure = failure?.appVersion === folder.appVersion && failure.targetMigrationVersion === currentMigrationVersion()
    if (isOwnFailure && !(await this.#mayStartAfter(failure))) return false
    if (!this.#automaticRepairVersion || databaseIsCurrentAndValid(folder.databasePath)) rmSync(folder.failurePath, { force: true })

    if (databaseNeedsMigration(folder)) await this.#safety.ensureUpToDate()
    else this.#safety.prepared ??= await readVerifiedBackup(folder, folder.readAttempt()?.backupId)
    return true
  }

  async #mayStartAfter(failure: MigrationFailureRecord): Promise<boolean> {
    const folder = this.#folder
    const { incidentId } = failure
    const backup = await readVerifiedBackup(folder, failure.backupId)
    this.#safety.prepared = backup
    // What failed after the migration may have been a full disk, and nothing else lets this version start again.
    if (databaseIsCurrentAndValid(folder.databasePath)) {
      console.info(`${LOG_PREFIX} Retrying after the current database passed migration validation.`, { incidentId })
      return true
    }

    const repairVersion = knownAutomaticRepair(failure)
    if (repairVersion && backup) {
      if (folder.readAttempt()?.backupId !== backup.id)
        throw backupUnavailable('The known repair cannot identify its original migration backup.')
      this.#automaticRepairVersion = repairVersion
      writeJsonFile(folder.failurePath, { ...failure, automaticRepairVersion: repairVersion })
      console.info(`${LOG_PREFIX} Applying known compatibility repair on a verified copy.`, { repairVersion, incidentId })
      return true
    }

    // Without a backup there is nothing to offer, and the library is as it was. Whether it is too new is found out again.
    if (!backup || failure.errorCode === NEWER) return true

    if (isLibraryDamaged(folder)) throw new Error('The library is damaged.')
    // Also after a later failure: its database was migrated, so the user has gone back to the backup since.
    const incident = { incidentId, stage: 'schema_migration', errorCode: 'DATABASE_MIGRATION_RETRY_BLOCKED' } as const
    this.#fail(incident, { showsBackup: true, canRestore: !(await databaseMatchesBackup(folder.databasePath, backup)) })
    return false
  }

  /** Whatever a start failed at: a library that is gone or damaged is what the user has to know of. False when it is sound. */
  async #recordLoss(error: unknown, stage: DatabaseFailureStage): Promise<boolean> {
    const folder = this.#folder
    const known = error instanceof RecoveryError && isOneOf(LOSSES, error.recoveryCode) ? error.recoveryCode : undefined
    const errorCode = known ?? (isLibraryDamaged(folder) ? 'DATABASE_DAMAGED' : undefined)
    if (!errorCode) return false
    this.#isLost = true
    const incident = this.#report('The library is lost.', error, stage, errorCode)
    this.#safety.prepared = await findBackupOfWork(folder)
    this.#fail(incident, { showsBackup: true, canRestore: true })
    return true
  }

  #report(message: string, error: unknown, stage: DatabaseFailureStage, errorCode: DatabaseErrorCode): Incident {
    const incident = { incidentId: randomUUID(), stage, errorCode, reason: errorReason(error) }
    console.error(`${LOG_PREFIX} ${message}`, { ...incident, backupId: this.#safety.prepared?.id ?? null })
    this.#folder.appendDiagnostic(incident)
    return incident
  }

  #writeFailure({ incidentId, ...incident }: Incident & Pick<MigrationFailureRecord, 'stage'>, automaticRepairVersion?: string): void {
    this.#folder.create()
    writeJsonFile(this.#folder.failurePath, {
      schemaVersion: 1,
      incidentId,
      appVersion: this.#folder.appVersion,
      targetMigrationVersion: currentMigrationVersion(),
      backupId: this.#safety.prepared?.id ?? null,
      failedAt: new Date().toISOString(),
      ...incident,
      automaticRepairVersion,
    } satisfies MigrationFailureRecord)
  }

  #fail({ incidentId, stage, errorCode }: Omit<Incident, 'reason'>, offer: { showsBackup: boolean; canRestore: boolean }): void {
    const { prepared } = this.#safety
    const backup = offer.showsBackup && prepared ? toBackupSummary(prepared) : null
    this.#state = { status: 'failed', errorCode, backup, canRestore: offer.canRestore && backup !== null, failureStage: stage, incidentId }
  }
}
