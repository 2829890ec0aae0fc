import Database from 'better-sqlite3'
import { runMigrations } from './migrations/migration-runner'

let migrated: Buffer | undefined

/** An empty database with the current schema, in memory and with foreign keys enforced. */
export function openTestDatabase(): Database.Database {
  migrated ??= migrateOnce()
  const db = new Database(migrated)
  db.pragma('foreign_keys = ON')
  return db
}

function migrateOnce(): Buffer {
  const db = new Database(':memory:')
  db.pragma('foreign_keys = ON')
  runMigrations(db)
  return db.serialize()
}
