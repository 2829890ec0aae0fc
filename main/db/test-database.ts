import Database from 'better-sqlite3'
import { runMigrations } from './migration-runner'

/** An empty database with the current schema, in memory and with foreign keys enforced. */
export function openTestDatabase(): Database.Database {
  const db = new Database(':memory:')
  db.pragma('foreign_keys = ON')
  runMigrations(db)
  return db
}
