/*
 * Confirms that what was taken over from older databases is still in the unified one, and records
 * each confirmed database so that later calls pass it by. Both exported functions write that
 * record only after the comparison has passed, so a throw leaves it unwritten and the next call
 * compares again. The single older store is tracked in the import marker, the account databases in
 * a JSON file that maps each path to its import time. An older file that no longer exists is
 * recorded without a comparison.
 */
import { existsSync } from 'node:fs'
import { basename, join, resolve, sep } from 'node:path'
import {
  DATABASE_FILE_NAME,
  hashDatabaseSnapshot,
  readDatabase,
  readJsonFile,
  rmDatabaseFiles,
  unifiedDatabasePath,
  validateSqliteDatabase,
  writeJsonFile,
} from '../database-safety'
import { assertImportedAccountEntityKeysPresent, assertLegacyAccountSourcePredatesImport } from './account-checks'
import { accountStagingPath } from './account-import'
import { accountFolders, isSamePath, potentialLegacyDatabases } from './earlier-folders'
import { importMarkerPath, readImportMarker } from './import-marker'
import { withMigratedCopy } from './migrated-copy'
import { assertAvailableAssetPathsPreserved, assertStoreContained, compareStores } from './row-checks'

interface ImportRecord {
  user_id: string
  source_database_path: string
  imported_at: string
  source_snapshot_sha256: string | null
}

/** Looks for every row of the older database once more. When all are found it is never checked again; its file stays. */
export async function finalizeLocalStoreFilePreparation(userDataDir: string): Promise<void> {
  const marker = readImportMarker(userDataDir)
  if (!marker || marker.retained) return
  const [sourcePath, databasePath] = [marker.sourceDatabasePath, unifiedDatabasePath(userDataDir)]
  // The path comes from a JSON file on disk, so it is accepted only when it is also among the
  // places where an older database can lie.
  if (!potentialLegacyDatabases(userDataDir).some((path) => isSamePath(path, sourcePath))) {
    throw new Error('Legacy database cleanup marker points outside known application data.')
  }
  validateSqliteDatabase(databasePath)
  if (existsSync(sourcePath)) {
    const staged = join(userDataDir, 'legacy-cleanup-verify.sqlite3')
    await withMigratedCopy(sourcePath, staged, (snapshotSha256) => {
      // `withMigratedCopy` takes this hash before it migrates the copy, so it can be compared with
      // the one recorded at the import.
      if (snapshotSha256 !== marker.sourceSnapshotSha256)
        throw new Error('Legacy database changed after it was imported; cleanup was deferred.')
      compareStores(staged, databasePath, assertStoreContained)
    })
  }
  writeJsonFile(importMarkerPath(userDataDir), { ...marker, retained: true })
}

/** The same for the databases of accounts. */
export async function finalizeImportedAccountStoreFiles(userDataDir: string): Promise<void> {
  const databasePath = unifiedDatabasePath(userDataDir)
  const retentionPath = join(userDataDir, 'retained-account-databases.json')
  const retained = readJsonFile(retentionPath) ?? {}
  const records = readDatabase(databasePath, (db) => db.prepare<[], ImportRecord>('SELECT * FROM legacy_account_store_imports').all())
  // The time is compared, not just the path: a database recorded with time 1 and imported again at
  // time 2 is pending once more.
  const pending = records.filter((record) => retained[record.source_database_path] !== record.imported_at)
  if (pending.length > 0) validateSqliteDatabase(databasePath)

  for (const record of pending) {
    const path = record.source_database_path
    // The separator keeps a sibling out: for a folder `a/x`, the path `a/x-old/file` begins with
    // `a/x` but not with `a/x/`.
    const isInside = accountFolders(userDataDir).some((folder) => resolve(path).startsWith(resolve(folder) + sep))
    if (!isInside || basename(path) !== DATABASE_FILE_NAME)
      throw new Error('Imported account cleanup path is outside the local account store.')
    if (existsSync(path)) await verifyImportedAccount(record, databasePath)
    retained[path] = record.imported_at
    // Written after each account, so that a failure at the third one leaves the first two settled.
    writeJsonFile(retentionPath, retained)
    rmDatabaseFiles(accountStagingPath(path))
  }
}

async function verifyImportedAccount(record: ImportRecord, databasePath: string): Promise<void> {
  const path = record.source_database_path
  const snapshotSha256 = await hashDatabaseSnapshot(path)
  // Without a recorded hash the content cannot be compared with the import, so the import's time
  // is used for the check instead.
  if (record.source_snapshot_sha256 === null) assertLegacyAccountSourcePredatesImport(path, record.imported_at)
  else if (record.source_snapshot_sha256 !== snapshotSha256) {
    throw new Error('Imported account database changed after its recorded snapshot; cleanup was deferred.')
  }
  compareStores(path, databasePath, (stores) => {
    assertImportedAccountEntityKeysPresent(stores, record.user_id)
    assertAvailableAssetPathsPreserved(stores)
  })
  // The rows are read from the source itself and not from a copy, so a second hash shows whether
  // it changed meanwhile.
  if ((await hashDatabaseSnapshot(path)) !== snapshotSha256) {
    throw new Error('Imported account database changed during cleanup verification; cleanup was deferred.')
  }
}
