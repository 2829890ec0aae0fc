/*
 * Gives rows back to the shared workspace when a backup shows them there and the current database
 * holds them in the account's legacy workspace. The quarantine's creation time links the two: only
 * a backup with the same time is compared. The backups are tried in turn until one shows a hidden
 * project or world; then both databases are copied to a recovery folder, and the rows are moved. A
 * receipt in `local_settings` ends the matter for that account.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Database } from 'better-sqlite3'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import { copyDatabase, readDatabase, removeCompanions, unifiedDatabasePath, writeDatabase } from '../database-safety'
import { schemaObjectExists } from '../db'
import { hasImportedAccount, scopedTables, SYNC_STATE, writeSetting } from './account-tables'
import { legacyWorkspaceOf, moveRows } from './adopted-rows'
import { compareStores, pairRows, type Stores } from './row-checks'
import { assertForeignKeys, type Row } from './tables'

/**
 * The account key is appended, which makes one receipt for each account. With another prefix,
 * accounts already repaired would no longer be recognized.
 */
const receiptPrefix = 'internal:adoption-shared-repair:v1:'

/** What a row is known by inside its workspace. */
const KEYS: Record<string, string[]> = {
  ...Object.fromEntries(scopedTables.map((table) => [table, ['id']])),
  blob_workspace_refs: ['blob_hash', 'reference_type', 'reference_id'],
  [SYNC_STATE]: ['entity_type', 'entity_id'],
}

/**
 * The rows hold just the key columns and `workspace_id`, as selected from the backup. The key
 * travels along because `shareAgain` builds its condition from it.
 */
type HiddenRows = { table: string; key: string[]; rows: Row[] }[]

/**
 * Earlier versions repeated the quarantine at every start, and so hid what had been made in between. A backup from that time
 * shows what was everybody's. True when it gave something back, which happens once for an account.
 */
export async function repairRepeatedAdoptionQuarantine(options: {
  userDataDir: string
  accountKey: string
  verifiedBackupPaths: () => AsyncIterable<string>
}): Promise<boolean> {
  const { userDataDir, accountKey } = options
  const databasePath = unifiedDatabasePath(userDataDir)
  const receiptKey = receiptPrefix + accountKey
  const legacyId = legacyWorkspaceOf(accountKey).id
  // Undefined stands for a settled account as well as for one without a quarantine; in both cases
  // no backup is opened.
  const quarantinedAt = readDatabase(databasePath, (db) => {
    const isSettled = hasImportedAccount(db, accountKey) || db.prepare('SELECT 1 FROM local_settings WHERE key = ?').get(receiptKey)
    return isSettled ? undefined : readQuarantineTime(db, accountKey)
  })
  if (!quarantinedAt) return false

  for await (const sourceBackup of options.verifiedBackupPaths()) {
    const hidden = compareStores(sourceBackup, databasePath, (stores) =>
      readQuarantineTime(stores.source, accountKey) === quarantinedAt ? findHiddenRows(stores, legacyId) : [],
    )
    removeCompanions(sourceBackup)
    // Hidden rows in other tables alone do not make a backup count. They are given back only
    // together with a project or world.
    if (!hidden.some(({ table, rows }) => ['projects', 'worlds'].includes(table) && rows.length > 0)) continue

    // A new folder for each attempt, so that a retry after a failure does not overwrite the copies
    // made before.
    const recoveryDir = join(userDataDir, 'workspace-recovery', 'adoption-shared', randomUUID())
    mkdirSync(recoveryDir, { recursive: true })
    await copyDatabase(sourceBackup, join(recoveryDir, 'shared-lineage.sqlite3'))
    await copyDatabase(databasePath, join(recoveryDir, 'client.sqlite3'))
    const entities = hidden
      .filter(({ table }) => scopedTables.includes(table))
      .map(({ table, rows }) => ({ table, ids: rows.map(({ id }) => id) }))
    writeFileSync(join(recoveryDir, 'repair.json'), JSON.stringify({ accountKey, sourceBackup, entities }))
    // The receipt shares a transaction with the moves. If the foreign-key check throws, neither
    // remains, and the account can be tried again.
    writeDatabase(databasePath, (db) => {
      db.transaction(() => {
        shareAgain(db, hidden, legacyId)
        writeSetting(db, receiptKey, JSON.stringify({ sourceBackup, recoveryDir }))
      })()
    })
    return true
  }
  return false
}

/** It tells one quarantine from another. */
function readQuarantineTime(db: Database, accountKey: string): unknown {
  // Before there were owners, `workspaces` was the name of another table.
  if (!schemaObjectExists(db, 'workspace_memberships')) return undefined
  return db.prepare('SELECT created_at FROM workspaces WHERE id = @id AND owner_id = @ownerId').pluck().get(legacyWorkspaceOf(accountKey))
}

/** Shared in the backup, and in the quarantine now. */
function findHiddenRows(stores: Stores, legacyId: string): HiddenRows {
  const parameters = { legacyId, shared: LOCAL_SHARED_WORKSPACE_ID }
  return Object.entries(KEYS).map(([table, key]) => {
    // The legacy id replaces the shared one in the result, so that the lookup asks where the row
    // is now. A project `p1`, shared in the backup, becomes `p1` with `legacyId` and is matched
    // only if the current `p1` is in the quarantine. One deleted or moved elsewhere finds no
    // partner and is dropped.
    const select = `SELECT ${key.join()}, @legacyId AS workspace_id FROM ${table} AS shared WHERE shared.workspace_id = @shared`
    const pairs = schemaObjectExists(stores.source, table)
      ? [...pairRows(stores, table, [...key, 'workspace_id'], { select, parameters })]
      : []
    return { table, key, rows: pairs.flatMap(([shared, current]) => (current ? [shared] : [])) }
  })
}

/**
 * Needs the caller's transaction: the foreign keys are checked once all tables are moved, and a
 * failure must undo every move.
 */
function shareAgain(db: Database, hidden: HiddenRows, from: string): void {
  for (const { table, key, rows } of hidden) {
    const where = ['workspace_id = @from', ...key.map((column) => `${column} = @${column}`)].join(' AND ')
    const set = table === 'worlds' ? { owner_id: 'NULL' } : undefined
    for (const row of rows) moveRows(db, table, { where, set }, { ...row, from, to: LOCAL_SHARED_WORKSPACE_ID })
  }
  assertForeignKeys(db, 'Shared ownership repair failed foreign-key validation.')
}
