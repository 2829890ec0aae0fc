import type { Database } from 'better-sqlite3'
import { migrations, type Migration } from './migration-catalogue'
import { checksum, isEquivalentMigrationEncodingChecksum } from './migration-checksum'

export interface MigrationRecord {
  version: string
  name: string
  checksum: string
}

/** A repair of the records that the log tells of. */
export interface ReconciliationNote {
  message: string
  details: object
}

export function readMigrationRecords(db: Database): MigrationRecord[] {
  return db.prepare<[], MigrationRecord>('SELECT version, name, checksum FROM schema_migrations ORDER BY version').all()
}

export function readMigrationRecord(db: Database, version: string): MigrationRecord | undefined {
  return db.prepare<[string], MigrationRecord>('SELECT version, name, checksum FROM schema_migrations WHERE version = ?').get(version)
}

export function matchesMigration(record: MigrationRecord, migration: Migration): boolean {
  return record.name === migration.name && record.checksum === checksum(migration.sql)
}

/**
 * Makes a record that an older build wrote under another number the record of the migration as it is registered now.
 * A record that already stands under that number is kept instead.
 */
export function moveMigrationRecord(db: Database, legacyVersion: string, migration: Migration): void {
  if (readMigrationRecord(db, migration.version)) {
    db.prepare('DELETE FROM schema_migrations WHERE version = ?').run(legacyVersion)
    return
  }
  db.prepare('UPDATE schema_migrations SET version = ?, name = ?, checksum = ? WHERE version = ?').run(
    migration.version,
    migration.name,
    checksum(migration.sql),
    legacyVersion,
  )
}

/** Accepts records of the registered texts saved with other line ends or a byte-order mark. */
export function reconcileEquivalentMigrationEncodingRecords(db: Database): ReconciliationNote | undefined {
  const update = db.prepare('UPDATE schema_migrations SET checksum = ? WHERE version = ? AND name = ?')
  const reconciled = readMigrationRecords(db).flatMap((record) => {
    const migration = migrations.find(({ version, name }) => version === record.version && name === record.name)
    if (!migration || matchesMigration(record, migration)) return []
    if (!isEquivalentMigrationEncodingChecksum(record.checksum, migration.sql)) return []
    const currentChecksum = checksum(migration.sql)
    update.run(currentChecksum, record.version, record.name)
    return [{ version: record.version, previousChecksum: record.checksum, currentChecksum }]
  })
  if (reconciled.length === 0) return undefined
  return {
    message: '[TovanStudio][database-migration] Reconciled equivalent migration text encodings.',
    details: { migrations: reconciled },
  }
}

export function reconcileLegacyGenerationTaskMigration(db: Database): void {
  reconcileRenumberedMigration(db, '0005', 'local_generation_tasks')
}

export function reconcileLegacyWorldAssetGenerationStateMigration(db: Database): void {
  reconcileRenumberedMigration(db, '0008', 'world_asset_generation_states')
}

function reconcileRenumberedMigration(db: Database, legacyVersion: string, name: string): void {
  const legacy = readMigrationRecord(db, legacyVersion)
  if (legacy?.name !== name) return
  const migration = migrations.find((candidate) => candidate.name === name)
  if (!migration || !isEquivalentMigrationEncodingChecksum(legacy.checksum, migration.sql)) return
  const registered = readMigrationRecord(db, migration.version)
  if (registered && (registered.name !== name || !isEquivalentMigrationEncodingChecksum(registered.checksum, migration.sql))) {
    throw new Error(`SQLite migration checksum mismatch for ${migration.version}.`)
  }
  moveMigrationRecord(db, legacyVersion, migration)
}
