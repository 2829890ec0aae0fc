import type { databaseRecoveryTexts } from './database-recovery-texts'

type RecoveryErrorCode = Exclude<keyof typeof databaseRecoveryTexts.errors, 'repairFailed' | 'requestFailed'>

export interface DatabaseRecoveryState {
  status: 'healthy' | 'failed' | 'repairing' | 'restoring' | 'restored'
  errorCode?: RecoveryErrorCode | null
  /** Made and checked before the database was changed. */
  backup?: {
    createdAt: string
    /** The version of the program that made it. */
    migrationAppVersion: string
    /** The version of the database that it was made for. */
    targetMigrationVersion: string
    sizeBytes: number
  } | null
  canRestore: boolean
  canRetry: boolean
  currentAppVersion?: string | null
  currentTargetMigrationVersion?: string | null
  canUseIsolatedDevelopmentData: boolean
}

/** What the main process does about a database that it could not open. */
export interface DatabaseRecoveryService {
  getState(): Promise<DatabaseRecoveryState>
  /** Restarts the program when it succeeds. */
  retryAndRestart(): Promise<void>
  restore(): Promise<DatabaseRecoveryState>
  /** Restarts the program on an empty database. */
  useIsolatedDevelopmentData(): Promise<void>
  openBackupFolder(): Promise<void>
  exit(): Promise<void>
}

/** Undefined in a plain browser, and in a build without database recovery: then the database is in order. */
export function databaseRecoveryService(): DatabaseRecoveryService | undefined {
  return (window.tovan as { databaseRecovery?: DatabaseRecoveryService } | undefined)?.databaseRecovery
}
