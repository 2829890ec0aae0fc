/*
 * Merges the database saved before an account's store took over back into the current one, in two
 * exported steps. The merge works on a migrated copy of the saved file, moves shared rows back to
 * the shared workspace, then leaves a receipt inside the database and a marker file beside it. The
 * later finalizing step checks that the saved file is still the one that was merged, and sets
 * `retained` in the marker. After that, both steps return at once for as long as the saved file
 * exists.
 */
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import {
  hashDatabaseSnapshot,
  readDatabase,
  readJsonFile,
  unifiedDatabasePath,
  validateCurrentDatabase,
  writeDatabase,
  writeJsonFile,
} from '../database-safety'
import { schemaObjectExists } from '../db'
import { SYNC_STATE, writeSetting } from './account-tables'
import { LEGACY_OWNER_PREFIX, moveRows } from './adopted-rows'
import { preAdoptionPath } from './adoption'
import { isSamePath } from './earlier-folders'
import { withMigratedCopy } from './migrated-copy'
import { assertAllPrimaryKeysPresent, assertAvailableAssetPathsPreserved, compareStores } from './row-checks'
import { mergeCurrentDatabasePreservingSource } from './store-merge'
import { assertForeignKeys, copyTable, DOMAIN_ID_TABLES, inTransactionWith } from './tables'

/**
 * The value under this key is the snapshot's hash as JSON text. Writer and reader must encode it
 * alike, since it is compared as a string.
 */
const ADOPTION_RECOVERY_RECEIPT_KEY = 'internal:adoption-recovery-merge:v1'

/** Their keys are the same in every schema and every workspace. */
const adoptionRecoveryStableTables = [...DOMAIN_ID_TABLES, 'asset_blobs']

/** What the saved database held in an account's own workspace stays that account's. */
const sharedIds = (table: string) => `(SELECT id FROM adoption_root.${table} WHERE workspace_id = @to)`
const [PROJECTS, WORLDS] = [sharedIds('projects'), sharedIds('worlds')]
/**
 * Each id list is tied to its entity type, so a project and a world with the same id are not taken
 * for each other. The outer OR has no parentheses: it may stand alone after WHERE, but not beside
 * an AND.
 */
const OF_SHARED_ENTITY = `(entity_type = 'project' AND entity_id IN ${PROJECTS}) OR (entity_type = 'world' AND entity_id IN ${WORLDS})`
/**
 * These are SQL expressions, not data: `moveRows` pastes them into its SET clause. Hence the inner
 * quotes around the text and the bare NULL.
 */
const ANONYMOUS = { actor_type: `'anonymous'`, actor_id: 'NULL', billing_owner_id: 'NULL' }

const LINEAGE = Object.entries({
  projects: { where: `id IN ${PROJECTS}` },
  worlds: { where: `id IN ${WORLDS}`, set: { owner_id: 'NULL' } },
  local_generation_tasks: { where: `id IN ${sharedIds('local_generation_tasks')}`, set: ANONYMOUS },
  sync_operations: { where: OF_SHARED_ENTITY, set: ANONYMOUS },
  sync_conflicts: { where: 'operation_id IN (SELECT id FROM main.sync_operations WHERE workspace_id = @to)' },
  [SYNC_STATE]: { where: OF_SHARED_ENTITY },
  local_skill_ab_tests: { where: `project_id IN ${PROJECTS}` },
  local_skill_runs: { where: `project_id IN ${PROJECTS}` },
})

/**
 * Which worlds and projects are shared is read from the attached copy, but their pictures from
 * `main`. For `prop` the template gives `main.prop_assets`, `prop_id` and `main.props`.
 */
const SHARED_BLOBS = [
  ...['character', 'scene', 'prop'].map(
    (kind) => `SELECT blob_hash FROM main.${kind}_assets WHERE ${kind}_id IN (SELECT id FROM main.${kind}s WHERE world_id IN ${WORLDS})`,
  ),
  `SELECT blob_hash FROM main.world_shared_assets WHERE world_id IN ${WORLDS}`,
  `SELECT blob_hash FROM main.world_draft_assets WHERE project_id IN ${PROJECTS} OR world_id IN ${WORLDS}`,
].join(' UNION ')

/**
 * A canvas reference belongs to a project when it begins with the project's id and a colon:
 * `film:node` matches `film`, `film2:node` does not. With `instr`, a wildcard character in an id
 * has no special meaning.
 */
const SHARED_REFERENCES = `WHERE workspace_id IN (SELECT id FROM main.workspaces WHERE owner_id GLOB '${LEGACY_OWNER_PREFIX}*') AND (
  blob_hash IN (${SHARED_BLOBS})
  OR (reference_type = 'canvas_node' AND EXISTS (SELECT 1 FROM ${PROJECTS} AS project WHERE instr(source.reference_id, project.id || ':') = 1))
)`

const markerPath = (userDataDir: string) => join(userDataDir, 'adoption-recovery-merge.json')

/** Brings back what the database held before an account's took its place. Every step may be repeated. True when it merged. */
export async function mergeAdoptionRecoveryStoreIfNeeded(userDataDir: string, ensureSafetyBackup: () => Promise<void>): Promise<boolean> {
  const [saved, databasePath] = [preAdoptionPath(userDataDir), unifiedDatabasePath(userDataDir)]
  if (!existsSync(saved)) {
    // Without a saved database a marker describes nothing, and must not be held against a file
    // saved later.
    rmSync(markerPath(userDataDir), { force: true })
    return false
  }
  const marker = readJsonFile(markerPath(userDataDir))
  // A merged store stays merged when the folder is moved: merging it again would bring back what was deleted since.
  if (marker?.retained) return false
  // An unfinished marker counts only for this path and this content. If the saved file has changed
  // since, it is merged again.
  if (marker && names(marker, saved) && marker.sourceSnapshotSha256 === (await hashDatabaseSnapshot(saved))) return false

  const staged = join(userDataDir, 'adoption-recovery-merge.sqlite3')
  await withMigratedCopy(saved, staged, async (sourceSnapshotSha256) => {
    // This comes before the first write to the current database: if it fails, nothing has been
    // merged.
    await ensureSafetyBackup()
    mergeCurrentDatabasePreservingSource(staged, databasePath)
    restoreAdoptedLocalSharedLineage(staged, databasePath)
    writeReceipt(databasePath, sourceSnapshotSha256)
    // Written last. A start that is killed earlier finds no marker for this hash and repeats the
    // merge.
    writeJsonFile(markerPath(userDataDir), { schemaVersion: 1, sourceDatabasePath: saved, sourceSnapshotSha256 })
  })
  return true
}

export async function finalizeAdoptionRecoveryStoreMerge(userDataDir: string): Promise<void> {
  const [saved, databasePath] = [preAdoptionPath(userDataDir), unifiedDatabasePath(userDataDir)]
  const marker = readJsonFile(markerPath(userDataDir))
  if (!marker || marker.retained) return
  if (!names(marker, saved)) throw new Error('Adoption recovery cleanup marker points outside the expected database path.')
  if (!existsSync(saved)) return rmSync(markerPath(userDataDir))

  const snapshotSha256 = await hashDatabaseSnapshot(saved)
  // The marker stays without `retained`, so the next merge step sees the other hash and merges the
  // file anew.
  if (snapshotSha256 !== marker.sourceSnapshotSha256)
    throw new Error('Adoption recovery database changed after merge; cleanup was deferred.')
  validateCurrentDatabase(databasePath)
  // The receipt lies in the database itself, so it is missing when another database has come in
  // its place. Only then are keys and asset paths compared, and a new receipt is written if
  // nothing is lacking.
  if (!hasReceipt(databasePath, snapshotSha256)) {
    compareStores(saved, databasePath, (stores) => {
      // Here the saved file is read as it is, not migrated, so its older schema may lack some of
      // the tables.
      const tables = adoptionRecoveryStableTables.filter((table) => schemaObjectExists(stores.source, table))
      assertAllPrimaryKeysPresent(stores, tables)
      assertAvailableAssetPathsPreserved(stores)
    })
    writeReceipt(databasePath, snapshotSha256)
  }
  // Hashed again because the comparison takes time, and a write during it would otherwise be
  // settled unseen.
  if ((await hashDatabaseSnapshot(saved)) !== snapshotSha256)
    throw new Error('Adoption recovery database changed during cleanup; cleanup was deferred.')
  writeJsonFile(markerPath(userDataDir), { ...marker, retained: true })
}

/** The adopted store may have held the same projects and worlds, which the quarantine has just hidden. */
function restoreAdoptedLocalSharedLineage(stagedPath: string, databasePath: string): void {
  const parameters = { to: LOCAL_SHARED_WORKSPACE_ID }
  writeDatabase(databasePath, (db) => {
    inTransactionWith(db, { path: stagedPath, schema: 'adoption_root' }, () => {
      for (const [table, rule] of LINEAGE) moveRows(db, table, rule, parameters)
      copyTable(
        db,
        'main',
        'blob_workspace_refs',
        { keepExisting: true, replace: { workspace_id: '@to' }, clause: SHARED_REFERENCES },
        parameters,
      )
      // Checked inside the transaction, so that a failure undoes the moves and the copied
      // references together.
      assertForeignKeys(db, 'Restored local-shared lineage failed foreign-key validation.')
    })
  })
}

/**
 * A marker of another schema version matches nothing: the merge then runs again, while finalizing
 * throws.
 */
function names(marker: Record<string, unknown>, path: string): boolean {
  return marker.schemaVersion === 1 && typeof marker.sourceDatabasePath === 'string' && isSamePath(marker.sourceDatabasePath, path)
}

function hasReceipt(databasePath: string, snapshotSha256: string): boolean {
  const sql = 'SELECT 1 FROM local_settings WHERE key = ? AND value_json = ?'
  return readDatabase(
    databasePath,
    (db) => db.prepare(sql).get(ADOPTION_RECOVERY_RECEIPT_KEY, JSON.stringify(snapshotSha256)) !== undefined,
  )
}

function writeReceipt(databasePath: string, snapshotSha256: string): void {
  writeDatabase(databasePath, (db) => writeSetting(db, ADOPTION_RECOVERY_RECEIPT_KEY, JSON.stringify(snapshotSha256)))
}
