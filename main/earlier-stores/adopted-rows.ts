import type { Database } from 'better-sqlite3'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import { schemaObjectExists, timestamp, WorkspaceRepository } from '../db'
import { hasImportedAccount, OWNED_BY_USER, type Ownership, recordImportedAccount, scopedTables, SYNC_STATE } from './account-tables'
import { IS_BUILT_IN_VOICE, type Row } from './tables'

export const LEGACY_OWNER_PREFIX = 'legacy_account:'

/** Holds an adopted store's rows until their account signs in. No user has its owner's id, so nobody sees it. */
export function legacyWorkspaceOf(accountKey: string) {
  return { id: `workspace_legacy_${accountKey}`, ownerId: LEGACY_OWNER_PREFIX + accountKey }
}

/** Whether the account's older rows are in this database, hidden or given to it. The schema may be an older one. */
export function holdsAccountStore(db: Database, accountKey: string): boolean {
  if (!schemaObjectExists(db, 'legacy_account_store_imports')) return false
  return hasImportedAccount(db, accountKey) || workspaceExists(db, legacyWorkspaceOf(accountKey).id)
}

/** Only once: a second time it would hide what was made since. */
export function quarantineAdoptedAccountStore({ db, accountKey }: { db: Database; accountKey: string }): void {
  const { id, ownerId } = legacyWorkspaceOf(accountKey)
  if (holdsAccountStore(db, accountKey)) return
  db.transaction(() => {
    db.prepare(
      `INSERT INTO workspaces (id, kind, owner_id, name, sync_mode, sync_status, created_at, updated_at)
        VALUES (@id, 'personal', @ownerId, 'Legacy account', 'local_only', 'local', @now, @now)`,
    ).run({ id, ownerId, now: timestamp() })
    moveWorkspace(db, { worlds: { owner_id: '@ownerId' } }, { from: LOCAL_SHARED_WORKSPACE_ID, to: id, ownerId })
  })()
}

/** Gives the adopted rows to their account. False when it has them already. */
export function finalizeAdoptedAccountStore(adoption: {
  db: Database
  userId: string
  accountKey: string
  sourceDatabasePath: string
  sourceSnapshotSha256?: string
}): boolean {
  const { db, userId, accountKey } = adoption
  if (hasImportedAccount(db, accountKey)) return false
  const personal = new WorkspaceRepository(db).ensurePersonal(userId)
  const { id } = legacyWorkspaceOf(accountKey)
  db.transaction(() => {
    moveWorkspace(db, OWNED_BY_USER, { from: workspaceExists(db, id) ? id : LOCAL_SHARED_WORKSPACE_ID, to: personal.id, userId })
    db.prepare('DELETE FROM workspaces WHERE id = ?').run(id)
    recordImportedAccount(db, adoption)
  })()
  return true
}

/** Into the workspace `@to`. */
export function moveRows(db: Database, table: string, rule: { where: string; set?: Ownership[string] }, parameters: Row): void {
  const changes = Object.entries({ workspace_id: '@to', ...rule.set }).map(([column, value]) => `${column} = ${value}`)
  // There the workspace is part of the key, and may have its own row for the same thing.
  const onConflict = [SYNC_STATE, 'blob_workspace_refs'].includes(table) ? 'OR REPLACE' : ''
  db.prepare(`UPDATE ${onConflict} main.${table} SET ${changes.join()} WHERE ${rule.where}`).run(parameters)
}

function moveWorkspace(db: Database, ownership: Ownership, parameters: Row & { from: string; to: string }): void {
  const where = 'workspace_id = @from'
  for (const table of [...scopedTables, SYNC_STATE]) moveRows(db, table, { where, set: ownership[table] }, parameters)
  const isOwn = `blob_hash NOT IN (SELECT hash FROM asset_blobs WHERE ${IS_BUILT_IN_VOICE})`
  moveRows(db, 'blob_workspace_refs', { where: `${where} AND ${isOwn}` }, parameters)
}

function workspaceExists(db: Database, id: string): boolean {
  return db.prepare('SELECT 1 FROM workspaces WHERE id = ?').get(id) !== undefined
}
