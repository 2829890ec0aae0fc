/*
 * Runs the migrations in catalogue order, each in its own transaction.
 */
import type { Database } from 'better-sqlite3'
import { migrations } from './migration-catalogue'

export function runMigrations(db: Database): void {
  for (const { sql } of migrations) db.transaction(() => db.exec(sql))()
}
