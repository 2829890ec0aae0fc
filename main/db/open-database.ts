import Database from 'better-sqlite3'
import { assertCurrentMigrations, runMigrations } from './migrations/migration-runner'

/** In the folder of the program's own data. */
export const DATABASE_FILE_NAME = 'tovan-studio.sqlite3'

/** "require-current" changes no schema: it opens only a file that is already up to date. */
export type SchemaMode = 'migrate' | 'require-current'

/**
 * The one connection to a database file, with foreign keys enforced and a write-ahead log. A file that is refused stays as
 * it was: nothing is written before its migrations are known to be good.
 */
export function openDatabase(path: string, schemaMode: SchemaMode = 'migrate'): Database.Database {
  const db = new Database(path, { fileMustExist: schemaMode === 'require-current' })
  try {
    db.pragma('foreign_keys = ON')
    if (schemaMode === 'require-current') assertCurrentMigrations(db)
    else runMigrations(db)
    db.pragma('journal_mode = WAL')
    return db
  } catch (error) {
    closeUnmerged(db)
    throw error
  }
}

/** The last connection to close merges the log of a program that crashed into the file, unless it may only read. */
function closeUnmerged(db: Database.Database): void {
  const reader = new Database(db.name, { readonly: true })
  try {
    reader.pragma('schema_version')
  } catch {
    // What can't be read isn't merged either.
  }
  db.close()
  reader.close()
}
