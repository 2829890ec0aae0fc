/*
 * Brings an earlier account's database into the open one. A migrated copy is attached as the
 * schema "legacy", checked for ids that are already in use, and then copied table by table in one
 * transaction. Rows move to the user's personal workspace, except that references to built-in
 * voices go to the shared one. The import is recorded at the end of the same transaction, and that
 * record makes later calls return false at once.
 */
import { existsSync } from 'node:fs'
import type { Database } from 'better-sqlite3'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import { WorkspaceRepository } from '../db'
import {
  ACCOUNT_CONTENT_TABLES,
  activeProjectKey,
  hasImportedAccount,
  OWNED_BY_USER,
  readActiveProject,
  recordImportedAccount,
  SYNC_STATE,
  writeSetting,
} from './account-tables'
import { isSamePath, legacyAccountPaths } from './earlier-folders'
import { withMigratedCopy } from './migrated-copy'
import { type CopyRule, copyAssistantStore, copyTable, inTransactionWith, IS_BUILT_IN_VOICE, primaryKeyOf } from './tables'

/**
 * The account tables come first and in their own order, since later ones refer to earlier ones.
 */
const COPIED_TABLES = [...ACCOUNT_CONTENT_TABLES, 'canvas_media_versions', 'sync_operations', 'sync_conflicts', SYNC_STATE]

/** Several accounts may have the same rows here. */
const SHARED_TABLES = ['asset_blobs', 'cloud_asset_bindings', 'local_skill_packages']

/**
 * File ids get the account key as a prefix, so that f1 from account k becomes legacy_k_f1 and
 * doesn't meet an f1 from another account.
 */
const FILES: CopyRule = { keepExisting: true, replace: { id: `'legacy_' || @accountKey || '_' || id` } }

/**
 * The workspace is looked up through the blob's own row. The clause leaves out references whose
 * blob the earlier store lacks, for which that lookup would give null.
 */
const BLOB_REFERENCES: CopyRule = {
  keepExisting: true,
  replace: { workspace_id: `(SELECT iif(${IS_BUILT_IN_VOICE}, @shared, @personal) FROM legacy.asset_blobs WHERE hash = source.blob_hash)` },
  clause: 'WHERE blob_hash IN (SELECT hash FROM legacy.asset_blobs)',
}

export const accountStagingPath = (databasePath: string) => `${databasePath}.unified-import`

/**
 * Once for each account, all or nothing. Its database is only read, and its media are used where they lie. One whose ids are
 * taken stays aside: it can never be imported, and its account must open without it.
 */
export async function importLegacyAccountStore(account: { db: Database; userDataDir: string; userId: string }): Promise<boolean> {
  const { db, userDataDir, userId } = account
  const { accountKey, databasePath } = legacyAccountPaths(userDataDir, userId)
  // False also means that there was nothing to do: already imported, no such file, or the open
  // database is itself the account's.
  if (hasImportedAccount(db, accountKey) || !existsSync(databasePath) || isSamePath(db.name, databasePath)) return false

  const staged = accountStagingPath(databasePath)
  return withMigratedCopy(databasePath, staged, (sourceSnapshotSha256) => {
    // Declared outside the transaction's callback so that the result can still be read after it
    // ends.
    let taken: string | undefined
    const personal = new WorkspaceRepository(db).ensurePersonal(userId).id
    const parameters = { userId, accountKey, personal, shared: LOCAL_SHARED_WORKSPACE_ID }
    inTransactionWith(db, { path: staged, schema: 'legacy' }, () => {
      taken = findTakenId(db)
      // Leaving by return doesn't throw, so nothing is rolled back. The search therefore has to
      // come before the first copy.
      if (taken) return
      for (const table of COPIED_TABLES) {
        // A world, for example, gets both the personal workspace and the user as owner, while a
        // project gets only the workspace.
        const rule = { keepExisting: SHARED_TABLES.includes(table), replace: { workspace_id: '@personal', ...OWNED_BY_USER[table] } }
        copyTable(db, 'legacy', table, rule, parameters)
      }
      copyTable(db, 'legacy', 'asset_files', FILES, parameters)
      copyTable(db, 'legacy', 'blob_workspace_refs', BLOB_REFERENCES, parameters)
      // The selection may come from the old key without a user; it is written under the user's key
      // either way.
      const selection = readActiveProject(db, 'legacy', userId)
      if (selection !== undefined) writeSetting(db, activeProjectKey(userId), selection)
      copyAssistantStore(db, 'legacy')
      recordImportedAccount(db, { accountKey, userId, sourceDatabasePath: databasePath, sourceSnapshotSha256 })
    })
    if (taken) console.error(`[TovanStudio][earlier-stores] Legacy account import stopped because ${taken} already exists.`)
    // When an id was taken no import is recorded, so a later call gets as far as this search
    // again.
    return !taken
  })
}

/** Ids are never changed to make room: other rows and files name them. */
function findTakenId(db: Database): string | undefined {
  // Only tables whose whole primary key is the id column are searched; a key of two columns joins
  // to a text with a comma and is passed over.
  for (const table of COPIED_TABLES.filter((name) => primaryKeyOf(db, name).join() === 'id')) {
    const id = db.prepare<[], string>(`SELECT id FROM legacy.${table} JOIN main.${table} AS existing USING (id)`).pluck().get()
    if (id !== undefined) return `${table} id ${id}`
  }
  return undefined
}
