/*
 * Checks that what an earlier account's database holds is also in the database it was imported
 * into, and throws at the first thing that isn't. Rows are matched on the values that the import
 * gave them, so ids or workspaces that it changed are translated or left out of the comparison. A
 * table that either side lacks is skipped. For imports without a hash there is a separate check
 * that goes by file times. Nothing is written to either database.
 */
import { statSync } from 'node:fs'
import type { Database } from 'better-sqlite3'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import { schemaObjectExists } from '../db'
import { ACCOUNT_CONTENT_TABLES, activeProjectKey, readActiveProject } from './account-tables'
import { assertPrimaryKeysPresent, bothHave, pairRows, type Stores } from './row-checks'
import { assistantStoreTables, IS_BUILT_IN_VOICE } from './tables'

/** The source is as its program left it, so it may lack tables. */
export function assertImportedAccountEntityKeysPresent(stores: Stores, userId: string): void {
  // These tables were copied with their keys unchanged, so looking for the primary keys is enough.
  for (const table of [...ACCOUNT_CONTENT_TABLES, ...assistantStoreTables])
    if (bothHave(stores, table)) assertPrimaryKeysPresent(stores, table)

  const parameters = { personal: findPersonalWorkspaceId(stores.target, userId), shared: LOCAL_SHARED_WORKSPACE_ID }
  const assertRows = (table: string, subject: string, columns: string[], select?: string) => {
    if (!bothHave(stores, table)) return
    for (const [, current] of pairRows(stores, table, columns, { select, parameters })) {
      if (!current) throw new Error(`Imported database is missing legacy ${subject}.`)
    }
  }
  // The import gives file rows new ids, so they are matched by content and not by id.
  assertRows('asset_files', 'asset_files rows', ['blob_hash', 'file_path', 'availability'])
  if (schemaObjectExists(stores.source, 'asset_blobs')) {
    // References to built-in voices went to the shared workspace and the others to the personal
    // one, and this query repeats that choice. The join drops references without a blob, as the
    // import does.
    assertRows(
      'blob_workspace_refs',
      'blob workspace references',
      ['blob_hash', 'workspace_id', 'reference_type', 'reference_id'],
      `SELECT blob_hash, reference_type, reference_id, iif(${IS_BUILT_IN_VOICE}, @shared, @personal) AS workspace_id
        FROM blob_workspace_refs JOIN asset_blobs ON hash = blob_hash`,
    )
  }
  assertRows(
    'workspace_entity_sync_state',
    'workspace sync state',
    ['workspace_id', 'entity_type', 'entity_id'],
    'SELECT entity_type, entity_id, @personal AS workspace_id FROM workspace_entity_sync_state',
  )
  assertImportedActiveProjectSettingPresent(stores, userId)
}

/** For an import of a version that recorded no hash. */
export function assertLegacyAccountSourcePredatesImport(sourcePath: string, importedAt: string): void {
  const importTime = Date.parse(importedAt)
  // Without this an unreadable date would pass, because a comparison with NaN is false for every
  // file time.
  if (Number.isNaN(importTime)) throw new Error('Imported account record has an invalid import timestamp.')
  // SQLite's write-ahead log can hold changes that haven't reached the main file, so its time
  // counts as well.
  for (const path of [sourcePath, `${sourcePath}-wal`]) {
    const file = statSync(path, { throwIfNoEntry: false })
    // Reading alone leaves an empty log behind.
    if (file && file.size > 0 && file.mtimeMs > importTime) {
      throw new Error('Legacy account database was modified after its import receipt; cleanup was deferred.')
    }
  }
}

function findPersonalWorkspaceId(db: Database, userId: string): string {
  const id = db.prepare<[string], string>(`SELECT id FROM workspaces WHERE kind = 'personal' AND owner_id = ?`).pluck().get(userId)
  if (!id) throw new Error('Imported account data is missing its personal workspace.')
  return id
}

function assertImportedActiveProjectSettingPresent(stores: Stores, userId: string): void {
  const selection = bothHave(stores, 'local_settings') ? readActiveProject(stores.source, 'main', userId) : undefined
  // Without a recorded selection there is nothing to preserve.
  if (selection === undefined) return
  // A selection found under the old key without a user is still looked for under the user's key,
  // where the import writes it. The JSON text has to match exactly.
  if (!stores.target.prepare('SELECT 1 FROM local_settings WHERE key = ? AND value_json = ?').get(activeProjectKey(userId), selection)) {
    throw new Error('Imported database does not preserve the active legacy project selection.')
  }
}
