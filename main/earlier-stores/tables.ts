import { createHash } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import { pragmaTableInfo, quoteIdentifier } from '../db'

export type Row = Record<string, unknown>

export const DOMAIN_ID_TABLES = ['projects', 'worlds', 'characters', 'scenes', 'props', 'shows', 'episodes', 'shots']

export const ASSISTANT_EVENTS = 'local_assistant_events'

/** Each after those that it refers to. */
export const assistantStoreTables = [
  'local_assistant_conversations',
  'local_assistant_selections',
  ASSISTANT_EVENTS,
  'local_assistant_evidence',
  'local_assistant_operations',
  'local_assistant_budget_reservations',
  'local_assistant_inputs',
]

/** The voices that ship with the program belong to everybody. A condition on a row of `asset_blobs`. */
export const IS_BUILT_IN_VOICE = `coalesce(json_extract(generation_source_json, '$.source'), '') = 'built_in_voice'`

/** What makes two image versions the same, whatever their ids. */
export const IMAGE_VERSION_IDENTITY = [
  'world_id',
  'entity_kind',
  'entity_id',
  'blob_hash',
  'source',
  'generation_source_json',
  'generation_prompt',
]

export function listTables(db: Database): string[] {
  const sql = `SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT GLOB 'sqlite_*' AND name <> 'schema_migrations' ORDER BY name`
  return db.prepare<[], string>(sql).pluck().all()
}

export const columnsOf = (db: Database, table: string) => pragmaTableInfo(db, table).map(({ name }) => name)

export function primaryKeyOf(db: Database, table: string): string[] {
  return pragmaTableInfo(db, table).flatMap(({ name, pk }) => (pk > 0 ? [name] : []))
}

/** Two nulls count as equal. */
export function sameIn(columns: string[], one: string, other: string): string {
  return columns.map((column) => `${one}.${quoteIdentifier(column)} IS ${other}.${quoteIdentifier(column)}`).join(' AND ')
}

/** The same file of the same blob always gets the same id. */
export function assetFileId(prefix: string, blobHash: string, path: string): string {
  return prefix + createHash('sha256').update(`${blobHash}\0${path}`).digest('hex')
}

/** The work is one transaction and can't wait for anything, so nobody else meets the attached database. */
export function inTransactionWith(db: Database, attached: { path: string; schema: string }, work: () => void): void {
  db.prepare(`ATTACH DATABASE ? AS ${attached.schema}`).run(attached.path)
  try {
    db.transaction(() => {
      // Rows may arrive before those that they refer to.
      db.pragma('defer_foreign_keys = ON')
      work()
    })()
  } finally {
    db.exec(`DETACH DATABASE ${attached.schema}`)
  }
}

export function assertForeignKeys(db: Database, failure: string): void {
  if (db.prepare('PRAGMA main.foreign_key_check').get()) throw new Error(failure)
}

export interface CopyRule {
  /** A row whose key is taken is left out. Otherwise it fails the copy. */
  keepExisting?: boolean
  /** Expressions in place of the values of columns. */
  replace?: Record<string, string>
  without?: string
  /** What follows the source table, which is named `source`. */
  clause?: string
}

/** From an attached database of the same schema. */
export function copyTable(db: Database, schema: string, table: string, rule: CopyRule, parameters: Row = {}): void {
  const columns = columnsOf(db, table).filter((column) => column !== rule.without)
  const values = columns.map((column) => rule.replace?.[column] ?? quoteIdentifier(column))
  db.prepare(
    `INSERT ${rule.keepExisting ? 'OR IGNORE' : ''} INTO main.${quoteIdentifier(table)} (${columns.map(quoteIdentifier).join()})
      SELECT ${values.join()} FROM ${schema}.${quoteIdentifier(table)} AS source ${rule.clause ?? ''}`,
  ).run(parameters)
}

/** Two conversations of the same id must not be mixed, so here a row that differs from the one in its place is a failure. */
export function copyAssistantStore(db: Database, schema: string): void {
  for (const table of assistantStoreTables) {
    const rule: CopyRule = table === ASSISTANT_EVENTS ? { without: 'sequence', clause: 'ORDER BY sequence' } : {}
    copyTable(db, schema, table, { ...rule, keepExisting: true })
    const columns = columnsOf(db, table).filter((column) => column !== rule.without)
    const differing = `SELECT 1 FROM ${schema}.${table} AS source
      WHERE NOT EXISTS (SELECT 1 FROM main.${table} AS target WHERE ${sameIn(columns, 'target', 'source')})`
    if (db.prepare(differing).get()) throw new Error(`Assistant store import conflicts with existing ${table} data.`)
  }
}
