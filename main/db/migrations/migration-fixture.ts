import Database from 'better-sqlite3'
import { migrations } from './migration-catalogue'
import { checksum } from './migration-checksum'
import { readMigrationRecord } from './migration-records'
import { pragmaTableInfo, schemaObjectExists } from './schema-inspection'

type Row = Record<string, string | number | null>

export const FIXTURE_TIME = '2024-01-01T00:00:00.000Z'

/** A database as the build whose last migration is the given one left it. */
export function openDatabaseAt(version: string, path = ':memory:'): Database.Database {
  const db = new Database(path)
  db.pragma('foreign_keys = ON')
  migrateTo(db, version)
  return db
}

/** Runs the missing migrations up to and including the given one. */
export function migrateTo(db: Database.Database, lastVersion: string): void {
  for (const { version, name, sql } of migrations.filter((migration) => migration.version <= lastVersion)) {
    if (schemaObjectExists(db, 'schema_migrations') && readMigrationRecord(db, version)) continue
    db.transaction(() => {
      db.exec(sql)
      insertRows(db, 'schema_migrations', [{ version, name, checksum: checksum(sql), applied_at: FIXTURE_TIME }])
    })()
  }
}

/** Names and times that a row leaves out are filled in. */
export function insertRows(db: Database.Database, table: string, rows: Row[]): void {
  const required = pragmaTableInfo(db, table)
    .map(({ name }) => name)
    .filter((name) => ['name', 'created_at', 'updated_at'].includes(name))
  for (const given of rows) {
    const row: Row = { ...Object.fromEntries(required.map((name) => [name, name === 'name' ? 'Name' : FIXTURE_TIME])), ...given }
    const names = Object.keys(row)
    db.prepare(`INSERT INTO ${table} (${names.join()}) VALUES (${names.map((name) => `@${name}`).join()})`).run(row)
  }
}
