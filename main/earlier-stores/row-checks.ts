/*
 * Compares an older store with the database that should hold its content, and throws at the first
 * row that is missing or in conflict. `compareStores` opens both for a callback, and the checks
 * draw their pairs of rows from `pairRows`, which looks up each source row in the target.
 * `assertStoreContained` is the strictest: it asks for the keys, then for content that is not
 * behind, then for the files' paths. Nothing is written here.
 */
import { existsSync } from 'node:fs'
import type { Database } from 'better-sqlite3'
import { readDatabase } from '../database-safety'
import { quoteIdentifier, schemaObjectExists } from '../db'
import { ASSISTANT_EVENTS, columnsOf, DOMAIN_ID_TABLES, IMAGE_VERSION_IDENTITY, listTables, primaryKeyOf, type Row } from './tables'

/** An older store, and the database that should hold all of it. */
export interface Stores {
  source: Database
  target: Database
}

const IMAGE_VERSIONS = 'world_asset_image_versions'
const MEDIA_VERSIONS = 'canvas_media_versions'

/** Whose a row is may change when its store is folded in. */
const ROUTING_COLUMNS = ['workspace_id', 'owner_id', 'actor_type', 'actor_id', 'billing_owner_id']

/** These tables' rows are known by what they say, not by their keys. */
const IDENTITIES: Record<string, string[]> = {
  [ASSISTANT_EVENTS]: ['conversation_id', 'event_key', 'type', 'payload_json', 'created_at'],
  [MEDIA_VERSIONS]: ['project_id', 'window_id', 'media_kind', 'generation_key', 'blob_hash'],
  [IMAGE_VERSIONS]: IMAGE_VERSION_IDENTITY,
}

/** Where the store forgets some of a table's rows in time. */
const LASTING_ROWS: Record<string, string> = { sync_operations: `SELECT * FROM sync_operations WHERE status <> 'synced'` }

/**
 * The callback runs inside both reads. It must finish its queries before it returns; a generator
 * handed out from it would run after the reads have ended.
 */
export function compareStores<Result>(sourcePath: string, targetPath: string, compare: (stores: Stores) => Result): Result {
  return readDatabase(sourcePath, (source) => readDatabase(targetPath, (target) => compare({ source, target })))
}

export const bothHave = ({ source, target }: Stores, table: string) =>
  schemaObjectExists(source, table) && schemaObjectExists(target, table)

/** Each row of the source with the target's row that agrees with it in the columns. Never the whole table in memory. */
export function* pairRows(
  { source, target }: Stores,
  table: string,
  columns: string[],
  { select = `SELECT * FROM ${quoteIdentifier(table)}`, parameters = {} }: { select?: string; parameters?: Row } = {},
): Generator<[older: Row, current: Row | undefined]> {
  // `IS` also matches null with null, where `=` would never find a row whose key has an empty
  // column.
  const condition = columns.map((column) => `${quoteIdentifier(column)} IS ?`).join(' AND ')
  const find = target.prepare<unknown[], Row>(`SELECT * FROM ${quoteIdentifier(table)} WHERE ${condition} LIMIT 1`)
  for (const row of source.prepare<[Row], Row>(select).iterate(parameters))
    yield [row, find.get(columns.map((column) => row[column] ?? null))]
}

export function assertPrimaryKeysPresent(stores: Stores, table: string): void {
  const columns = IDENTITIES[table] ?? primaryKeyOf(stores.source, table)
  // Rows without a key cannot be looked up, so such a table passes unchecked.
  if (columns.length === 0) return
  // For a table without an entry the select is undefined, and `pairRows` falls back to all rows.
  for (const [older, current] of pairRows(stores, table, columns, { select: LASTING_ROWS[table] })) {
    if (current && (table !== IMAGE_VERSIONS || keepsImageVersion(older, current))) continue
    throw new Error(
      table === ASSISTANT_EVENTS
        ? 'Imported database is missing or conflicts with legacy assistant events.'
        : `Imported database is missing legacy ${table} rows.`,
    )
  }
}

export function assertAllPrimaryKeysPresent(stores: Stores, tables = listTables(stores.source)): void {
  for (const table of tables) {
    // Fails even when the source's table is empty, and before a statement is prepared on a table
    // that is not there.
    if (!schemaObjectExists(stores.target, table)) throw new Error(`Merged database is missing source table ${table}.`)
    assertPrimaryKeysPresent(stores, table)
  }
}

export function assertAvailableAssetPathsPreserved(stores: Stores): void {
  if (!bothHave(stores, 'asset_files')) return
  const select = `SELECT * FROM asset_files WHERE availability = 'available'`
  for (const [older, current] of pairRows(stores, 'asset_files', ['blob_hash', 'file_path', 'availability'], { select })) {
    // A path may be lost once its file is gone. If the target knows the blob only under `b/x.png`,
    // the older `a/x.png` raises an error while that file exists, and none afterwards.
    if (!current && existsSync(String(older.file_path))) {
      throw new Error(`Imported database does not preserve the local path for asset ${String(older.blob_hash)}.`)
    }
  }
}

/** Every row is there, none in an older state, and every file can be found. The source has the present schema. */
export function assertStoreContained(stores: Stores): void {
  assertAllPrimaryKeysPresent(stores)
  for (const table of listTables(stores.source)) {
    // Tables in `IDENTITIES` were already matched by content, and their keys may differ between
    // the stores. For `workspaces` it is enough that the keys are present.
    if (table !== 'workspaces' && !(table in IDENTITIES)) assertTableRowsAreNotNewer(stores, table)
  }
  assertAvailableAssetPathsPreserved(stores)
}

/**
 * One common id is enough. The merge then adds nothing and only checks whether the older store is
 * contained.
 */
export function databasesShareDomainIds(stores: Stores): boolean {
  for (const table of DOMAIN_ID_TABLES.filter((name) => bothHave(stores, name))) {
    for (const [, current] of pairRows(stores, table, ['id'])) if (current) return true
  }
  return false
}

function assertTableRowsAreNotNewer(stores: Stores, table: string): void {
  const key = primaryKeyOf(stores.source, table)
  if (key.length === 0) return
  const comparable = columnsOf(stores.source, table).filter((column) => !ROUTING_COLUMNS.includes(column))
  for (const [older, current] of pairRows(stores, table, key)) {
    // A missing row is left to the key check, which knows which rows may be forgotten.
    if (!current || comparable.every((column) => older[column] === current[column])) continue
    // Either sign of being newer suffices. Revisions 3 and 5 pass whatever the times say; revision
    // 5 on both sides with different content passes only if the current row has the later time.
    if (numberOf(current.revision) > numberOf(older.revision) || timeOf(current.updated_at) > timeOf(older.updated_at)) continue
    throw new Error(`Legacy ${table} contains a conflicting row that is not older than the current database.`)
  }
}

/**
 * A text the older row has must not be null in the current one, though it may read differently,
 * and the creation time must not be later. The merge meets this with `coalesce` and `min`.
 */
function keepsImageVersion(older: Row, current: Row): boolean {
  const keepsTexts = ['description', 'base_prompt'].every((column) => (older[column] ?? null) === null || current[column] !== null)
  return keepsTexts && String(current.created_at) <= String(older.created_at)
}

/**
 * Comparisons with NaN are false, so a row without a revision or a readable time never counts as
 * newer.
 */
const numberOf = (value: unknown) => (typeof value === 'number' ? value : Number.NaN)

/** The assistant keeps its times as milliseconds. */
const timeOf = (value: unknown) => (typeof value === 'string' ? Date.parse(value) : numberOf(value))
