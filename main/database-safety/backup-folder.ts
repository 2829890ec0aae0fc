import { randomUUID } from 'node:crypto'
import { appendFileSync, existsSync, mkdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { DatabaseErrorCode, DatabaseFailureStage } from '#bridge/database-recovery'
import { isOneOf, type JsonRecord } from '#schema/record-reading'
import { migrations } from '../db'
import { renameSyncWithWindowsRetry } from '../platform/shared-files'
import { readJsonFile, unifiedDatabasePath } from './database-files'
import { errorReason } from './recovery-error'

export interface MigrationFailureRecord {
  schemaVersion: 1
  incidentId: string
  appVersion: string
  targetMigrationVersion: string
  /** The backup that protected the start that failed. */
  backupId: string | null
  failedAt: string
  stage: 'schema_migration' | 'runtime_initialization'
  errorCode: string
  reason: string
  automaticRepairVersion?: string | undefined
}

export interface RestoreAttempt {
  backupId: string
  restoreId: string | undefined
  /** What it replaces is damaged, and may be all that is left of newer work. */
  keepsReplaced: boolean
}

export interface Incident {
  incidentId: string
  stage: DatabaseFailureStage
  errorCode: DatabaseErrorCode
  reason: string
}

export const LOG_PREFIX = '[TovanStudio][database-recovery]'
const MAX_LOG_BYTES = 1024 * 1024

export function isBackupId(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/.test(value)
}

export function currentMigrationVersion(): string {
  const last = migrations.at(-1)
  if (!last) throw new Error('No SQLite migrations are registered.')
  return last.version
}

/** The folder beside the database that holds all that a start needs to finish or undo what an earlier one began. */
export class BackupFolder {
  readonly userDataDir: string
  readonly appVersion: string
  readonly databasePath: string
  readonly backupRoot: string
  /** Names the backup that protects a migration or a merge until its start is complete. */
  readonly attemptPath: string
  readonly installAttemptPath: string
  readonly restoreAttemptPath: string
  readonly failurePath: string
  readonly knownFoldersPath: string

  constructor(userDataDir: string, appVersion: string) {
    this.userDataDir = userDataDir
    this.appVersion = appVersion
    this.databasePath = unifiedDatabasePath(userDataDir)
    this.backupRoot = join(userDataDir, 'database-backups')
    this.attemptPath = this.path('migration-attempt.json')
    this.installAttemptPath = this.path('migration-install-attempt.json')
    this.restoreAttemptPath = this.path('restore-attempt.json')
    this.failurePath = this.path('migration-failure.json')
    this.knownFoldersPath = this.path('workspace-folders.json')
  }

  path(name: string): string {
    return join(this.backupRoot, name)
  }

  create(): string {
    mkdirSync(this.backupRoot, { recursive: true })
    return this.backupRoot
  }

  readAttempt(): { backupId: string } | undefined {
    const { backupId, targetMigrationVersion } = readMarker(this.attemptPath)
    return isBackupId(backupId) && typeof targetMigrationVersion === 'string' ? { backupId } : undefined
  }

  readMigrationInstallAttempt(): { installId: string } | undefined {
    const { installId } = readMarker(this.installAttemptPath)
    return isBackupId(installId) ? { installId } : undefined
  }

  /** The markers of earlier versions have no id of their own. */
  readRestoreAttempt(): RestoreAttempt | undefined {
    const { backupId, restoreId, keepsReplaced } = readMarker(this.restoreAttemptPath)
    const isValid = isBackupId(backupId) && (restoreId === undefined || isBackupId(restoreId))
    return isValid ? { backupId, restoreId, keepsReplaced: keepsReplaced === true } : undefined
  }

  readMigrationFailure(): MigrationFailureRecord | undefined {
    const record = readMarker(this.failurePath)
    return isFailureRecord(record) ? record : undefined
  }

  /** Never fails. */
  appendDiagnostic(incident: Incident): void {
    try {
      const path = join(this.create(), 'database-startup-errors.jsonl')
      if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) > MAX_LOG_BYTES) renameSyncWithWindowsRetry(path, `${path}.1`)
      const head = { timestamp: new Date().toISOString(), appVersion: this.appVersion, targetMigrationVersion: currentMigrationVersion() }
      appendFileSync(path, `${JSON.stringify({ ...head, ...incident })}\n`, { mode: 0o600 })
    } catch (error) {
      console.error(`${LOG_PREFIX} Failed to persist diagnostics.`, error)
    }
  }

  /** A file that can't be removed must not keep the program from starting. */
  tidy(failure: string, work: () => void, details: object = {}): void {
    try {
      work()
    } catch (error) {
      const [incidentId, reason] = [randomUUID(), errorReason(error)]
      console.error(`${LOG_PREFIX} ${failure}`, { ...details, incidentId, reason })
      this.appendDiagnostic({ incidentId, stage: 'schema_migration', errorCode: 'DATABASE_STARTUP_FAILED', reason })
    }
  }
}

/** A migration or a restore was cut short, so what lies in the database's place says nothing until it is finished or undone. */
export function isSwapPending(userDataDir: string): boolean {
  const { installAttemptPath, restoreAttemptPath } = new BackupFolder(userDataDir, '')
  return existsSync(installAttemptPath) || existsSync(restoreAttemptPath)
}

function readMarker(path: string): JsonRecord {
  const marker = readJsonFile(path)
  return marker?.schemaVersion === 1 ? marker : {}
}

function isFailureRecord(record: JsonRecord): record is JsonRecord & MigrationFailureRecord {
  return (
    isBackupId(record.incidentId) &&
    [record.appVersion, record.targetMigrationVersion, record.errorCode, record.reason].every((text) => typeof text === 'string') &&
    (record.backupId === null || isBackupId(record.backupId)) &&
    isOneOf(['schema_migration', 'runtime_initialization'], record.stage)
  )
}
