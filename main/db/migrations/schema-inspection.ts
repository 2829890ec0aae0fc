import type { Database } from 'better-sqlite3'

export interface TableColumn {
  name: string
  /** As declared. */
  type: string
  notnull: 0 | 1
  dflt_value: string | null
  /** Position in the primary key, from 1; 0 outside it. */
  pk: number
}

export interface IndexColumn {
  /** Null for an expression. */
  name: string | null
}

export interface ForeignKey {
  from: string
  table: string
  to: string | null
  on_delete: string
}

/** For names that can't be bound as parameters. */
export function quoteIdentifier(identifier: string): string {
  if (!/^[A-Za-z0-9_]+$/.test(identifier)) throw new Error('Invalid SQLite identifier.')
  return `"${identifier}"`
}

/** Empty when there is no such table. */
export function pragmaTableInfo(db: Database, table: string): TableColumn[] {
  return db.pragma(`table_info(${quoteIdentifier(table)})`) as TableColumn[]
}

/** The key columns in order; empty when there is no such index. */
export function pragmaIndexInfo(db: Database, index: string): IndexColumn[] {
  return db.pragma(`index_info(${quoteIdentifier(index)})`) as IndexColumn[]
}

export function pragmaForeignKeyList(db: Database, table: string): ForeignKey[] {
  return db.pragma(`foreign_key_list(${quoteIdentifier(table)})`) as ForeignKey[]
}

export function schemaObjectExists(db: Database, name: string): boolean {
  return db.prepare('SELECT 1 FROM sqlite_schema WHERE name = ?').get(name) !== undefined
}
