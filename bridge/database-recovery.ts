import { request } from './method'

export type DatabaseErrorCode =
  | 'DATABASE_BACKUP_FAILED'
  | 'DATABASE_BACKUP_UNAVAILABLE'
  | 'DATABASE_SCHEMA_NEWER_THAN_CLIENT'
  | 'DATABASE_MIGRATION_FAILED'
  | 'DATABASE_MIGRATION_RETRY_BLOCKED'
  | 'DATABASE_STARTUP_FAILED'
  | 'DATABASE_RESTORE_FAILED'
  /** The library's content can't be read. */
  | 'DATABASE_DAMAGED'
  /** Where the library was, there is none, or an empty file. */
  | 'DATABASE_MISSING'

export type DatabaseFailureStage = 'schema_migration' | 'backup' | 'data_adoption' | 'runtime_initialization'

/** A copy that was made and checked before the database was changed. */
export interface DatabaseBackupSummary {
  id: string
  createdAt: string
  /** The version of the program that made it. */
  migrationAppVersion: string
  /** The version of the database that it was made for. */
  targetMigrationVersion: string
  sizeBytes: number
}

export interface DatabaseRecoveryState {
  status: 'healthy' | 'failed' | 'repairing' | 'restoring' | 'restored'
  errorCode: DatabaseErrorCode | null
  backup: DatabaseBackupSummary | null
  canRestore: boolean
  failureStage: DatabaseFailureStage | null
  incidentId: string | null
  currentAppVersion: string
  currentTargetMigrationVersion: string
  canUseIsolatedDevelopmentData: boolean
  canRetry: boolean
  /** The library is lost: a new one can be made from the workspace folder, and after a restore this version goes on. */
  isLost: boolean
  /** Where the user's files are, as far as that is known. */
  workspaceFolder: string | null
}

/** What the main process does about a database that it could not open. */
export const databaseRecovery = {
  getState: request<() => Promise<DatabaseRecoveryState>>(),
  /** Restarts the program when it succeeds. */
  retryAndRestart: request<() => Promise<void>>(),
  /** A failure shows in the state. Restarts the program when the library was lost. */
  restore: request<() => Promise<DatabaseRecoveryState>>(),
  /** Restarts the program on an empty database. */
  /** Sets the lost library aside and restarts the program on a new one, which fills itself from the workspace folder. */
  startNewLibrary: request<() => Promise<void>>(),
  useIsolatedDevelopmentData: request<() => Promise<void>>(),
  openBackupFolder: request<() => Promise<void>>(),
  exit: request<() => Promise<void>>(),
}
