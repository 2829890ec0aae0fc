/*
 * Brings a database that recorded the cloud_asset_bindings migration under 0007 in line with the
 * catalogue. The checks on records and columns all come before the first write, so a refusal
 * leaves the database as it was. After them the table is rebuilt if it has no owner column, and
 * then the record moves to the registered number. No transaction is opened here: the two writes
 * hold together only inside one of the caller's.
 */
import type { Database } from 'better-sqlite3'
import { migrations } from './migration-catalogue'
import { matchesMigration, moveMigrationRecord, readMigrationRecord } from './migration-records'
import { pragmaTableInfo } from './schema-inspection'

const LEGACY_CLOUD_ASSET_BINDINGS_VERSION = '0007'
export const LEGACY_CLOUD_ASSET_BINDINGS_CHECKSUM = 'aa61a4512702ba32e5952338e169f5582d0c70b0a794ced4ea70953983ecc3cc'
/**
 * Owner given to rows from before accounts were told apart. It is put between quotes in the SQL
 * text, so it must not contain a single quote.
 */
const LEGACY_UNSCOPED_CLOUD_OWNER_ID = '__legacy_unscoped__'

const MIGRATION_NAME = 'cloud_asset_bindings'
const CARRIED_COLUMNS = [
  'blob_hash',
  'cloud_asset_id',
  'cloud_task_id',
  'cloud_storage_key',
  'provider',
  'provider_group_id',
  'provider_asset_id',
  'provider_asset_status',
  'created_at',
  'updated_at',
]

/** Older builds recorded this migration under another number, and their table didn't tell cloud accounts apart. */
export function reconcileLegacyCloudAssetBindingMigration(db: Database): void {
  const legacy = readMigrationRecord(db, LEGACY_CLOUD_ASSET_BINDINGS_VERSION)
  // With no record under 0007, or one of another name, there is nothing to move.
  if (legacy?.name !== MIGRATION_NAME) return
  if (legacy.checksum !== LEGACY_CLOUD_ASSET_BINDINGS_CHECKSUM) {
    throw new Error(`SQLite migration checksum mismatch for ${LEGACY_CLOUD_ASSET_BINDINGS_VERSION}.`)
  }
  const migration = migrations.find(({ name }) => name === MIGRATION_NAME)
  if (!migration) throw new Error(`SQLite ${MIGRATION_NAME} migration is not registered.`)
  const registered = readMigrationRecord(db, migration.version)
  // The registered number may already have a record as well, which is accepted only if it matches
  // the catalogue's migration.
  if (registered && !matchesMigration(registered, migration)) {
    throw new Error(`SQLite migration checksum mismatch for ${migration.version}.`)
  }

  const columns = new Set(pragmaTableInfo(db, 'cloud_asset_bindings').map(({ name }) => name))
  if (columns.size === 0) throw new Error('Legacy SQLite cloud_asset_bindings table is missing.')
  // The copy names each of these columns, so a gap is reported before the table is renamed.
  const missing = CARRIED_COLUMNS.filter((column) => !columns.has(column))
  if (missing.length > 0) {
    throw new Error(`Legacy SQLite cloud_asset_bindings table is missing columns: ${missing.join(', ')}.`)
  }

  // A table that already has the owner column keeps its rows untouched, and only the record moves.
  if (!columns.has('cloud_owner_id')) scopeBindingsToOwners(db, migration.sql)
  moveMigrationRecord(db, LEGACY_CLOUD_ASSET_BINDINGS_VERSION, migration)
}

/**
 * The whole text of the migration is spliced in before the INSERT, so its last statement must end
 * with a semicolon. Columns outside CARRIED_COLUMNS go when the renamed table is dropped.
 */
function scopeBindingsToOwners(db: Database, currentTable: string): void {
  const carried = CARRIED_COLUMNS.join(', ')
  // The indexes would keep their names on the renamed table, and the current ones would not be created.
  db.exec(`
    DROP INDEX IF EXISTS idx_cloud_asset_bindings_provider_asset;
    DROP INDEX IF EXISTS idx_cloud_asset_bindings_cloud_asset;
    ALTER TABLE cloud_asset_bindings RENAME TO cloud_asset_bindings_legacy_0007;
    ${currentTable}
    INSERT INTO cloud_asset_bindings (cloud_owner_id, ${carried})
    SELECT '${LEGACY_UNSCOPED_CLOUD_OWNER_ID}', ${carried} FROM cloud_asset_bindings_legacy_0007;
    DROP TABLE cloud_asset_bindings_legacy_0007;
  `)
}
