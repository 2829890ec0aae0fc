import type { Database } from 'better-sqlite3'
import { migrations } from './migration-catalogue'
import { checksum } from './migration-checksum'
import { reconcileLegacyCloudAssetBindingMigration } from './migration-cloud-bindings'
import { reconcileEquivalentInitialMigrationRecord } from './migration-initial-schema'
import { reconcileExistingProjectTombstoneColumn } from './migration-project-tombstone'
import {
  matchesMigration,
  readMigrationRecord,
  readMigrationRecords,
  reconcileEquivalentMigrationEncodingRecords,
  reconcileLegacyGenerationTaskMigration,
  reconcileLegacyWorldAssetGenerationStateMigration,
} from './migration-records'
import { schemaObjectExists } from './schema-inspection'

export interface MigrationValidation {
  current: boolean
  /** Null when the schema is current. */
  reason: string | null
  /** The first recorded version that this build doesn't know. */
  unsupportedMigrationVersion?: string
}

/**
 * Brings the schema up to date, or throws. Foreign keys must be enforced. A database that can't be trusted is refused
 * before anything in it changes; each migration is applied and recorded as a whole or not at all.
 */
export function runMigrations(db: Database): void {
  const notes = db.transaction(() => {
    db.exec(`
      CREATE TABLE IF NOT EXISTS schema_migrations (
        version TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        checksum TEXT NOT NULL,
        applied_at TEXT NOT NULL
      )
    `)
    assertNoUnknownMigrations(db)
    const reconciled = [reconcileEquivalentMigrationEncodingRecords(db), reconcileEquivalentInitialMigrationRecord(db)]
    reconcileLegacyCloudAssetBindingMigration(db)
    reconcileLegacyGenerationTaskMigration(db)
    reconcileLegacyWorldAssetGenerationStateMigration(db)
    assertRecordsMatch(db)
    return reconciled
  })()
  for (const note of notes) if (note) console.info(note.message, note.details)

  const record = db.prepare('INSERT INTO schema_migrations (version, name, checksum, applied_at) VALUES (?, ?, ?, ?)')
  for (const migration of migrations) {
    if (readMigrationRecord(db, migration.version)) continue
    db.transaction(() => {
      if (!reconcileExistingProjectTombstoneColumn(db, migration)) db.exec(migration.sql)
      record.run(migration.version, migration.name, checksum(migration.sql), new Date().toISOString())
    })()
  }
}

/** Whether the schema is exactly the one of this build. Only reads, so the connection may be read-only. */
export function validateCurrentMigrations(db: Database): MigrationValidation {
  if (!schemaObjectExists(db, 'schema_migrations')) return outdated('SQLite schema_migrations table is missing.')
  const records = readMigrationRecords(db)
  const unknown = firstUnknownVersion(db)
  if (unknown) return { ...outdated(newerMessage(unknown)), unsupportedMigrationVersion: unknown }
  for (const migration of migrations) {
    const record = records.find(({ version }) => version === migration.version)
    if (!record) return outdated(`SQLite migration ${migration.version} is not applied.`)
    if (!matchesMigration(record, migration)) return outdated(mismatchMessage(migration.version))
  }
  return { current: true, reason: null }
}

export function assertCurrentMigrations(db: Database): void {
  const { current, reason } = validateCurrentMigrations(db)
  if (!current) throw new Error(reason ?? 'SQLite schema is not current.')
}

/** Refuses a database that a newer build has migrated. */
export function assertNoUnknownMigrations(db: Database): void {
  const unknown = firstUnknownVersion(db)
  if (unknown) throw new Error(newerMessage(unknown))
}

function assertRecordsMatch(db: Database): void {
  for (const record of readMigrationRecords(db)) {
    const migration = migrations.find(({ version }) => version === record.version)
    if (!migration || !matchesMigration(record, migration)) throw new Error(mismatchMessage(record.version))
  }
}

function firstUnknownVersion(db: Database): string | undefined {
  return readMigrationRecords(db).find((record) => !migrations.some(({ version }) => version === record.version))?.version
}

function outdated(reason: string): MigrationValidation {
  return { current: false, reason }
}

function newerMessage(version: string): string {
  return `SQLite migration ${version} is newer than this client supports.`
}

function mismatchMessage(version: string): string {
  return `SQLite migration record mismatch for ${version}.`
}
