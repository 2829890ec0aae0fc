import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Database } from 'better-sqlite3'
import { assertIntegrity, unifiedDatabasePath, writeDatabase } from '../database-safety'
import { findPreferredLegacyDatabase } from './database-profile'
import { importMarkerPath, writeImportMarker } from './import-marker'
import { withMigratedCopy } from './migrated-copy'
import { assertStoreContained, compareStores, databasesShareDomainIds } from './row-checks'
import {
  assertForeignKeys,
  assetFileId,
  assistantStoreTables,
  copyAssistantStore,
  copyTable,
  IMAGE_VERSION_IDENTITY,
  inTransactionWith,
  listTables,
  sameIn,
} from './tables'

/**
 * Adds an earlier edition's projects and worlds to those that the user has here already. True when it did. A failure changes
 * nothing and must not keep the user from the latter; the next start tries again.
 */
export async function mergeDisjointLegacyStoreIfNeeded(userDataDir: string, ensureSafetyBackup: () => Promise<void>): Promise<boolean> {
  try {
    return await mergeDisjointLegacyStore(userDataDir, ensureSafetyBackup)
  } catch (error) {
    console.error('[TovanStudio][earlier-stores] The store of an earlier edition could not be added.', error)
    return false
  }
}

async function mergeDisjointLegacyStore(userDataDir: string, ensureSafetyBackup: () => Promise<void>): Promise<boolean> {
  const databasePath = unifiedDatabasePath(userDataDir)
  if (existsSync(importMarkerPath(userDataDir)) || !existsSync(databasePath)) return false
  const older = findPreferredLegacyDatabase(userDataDir, { skipsDamaged: true })
  if (!older) return false

  const staged = join(userDataDir, 'legacy-merge.sqlite3')
  return withMigratedCopy(older.path, staged, async (snapshotSha256) => {
    if (compareStores(staged, databasePath, databasesShareDomainIds)) {
      try {
        compareStores(staged, databasePath, assertStoreContained)
        writeImportMarker(userDataDir, older.path, snapshotSha256)
      } catch {
        // The two have gone separate ways from the same projects. Both stay as they are.
      }
      return false
    }
    await ensureSafetyBackup()
    mergeCurrentDatabasePreservingSource(staged, databasePath)
    writeImportMarker(userDataDir, older.path, snapshotSha256)
    return true
  })
}

/** All or nothing, between databases of the present schema. Where both have a row, the target's stays. */
export function mergeCurrentDatabasePreservingSource(stagedPath: string, targetPath: string): void {
  writeDatabase(targetPath, (db) => {
    inTransactionWith(db, { path: stagedPath, schema: 'legacy_merge' }, () => {
      for (const table of listTables(db))
        if (!assistantStoreTables.includes(table)) copyTable(db, 'legacy_merge', table, { keepExisting: true })
      copyAssistantStore(db, 'legacy_merge')
      mergeEquivalentWorldAssetImageVersionPayloads(db)
      indexExistingSourceAssetPaths(db)
      assertForeignKeys(db, 'Merged legacy database failed foreign-key validation.')
      assertIntegrity(db, 'integrity_check', 'Merged SQLite integrity check')
    })
  })
}

/** The older store may know more about a version that it holds under another id. */
function mergeEquivalentWorldAssetImageVersionPayloads(db: Database): void {
  db.exec(`UPDATE main.world_asset_image_versions AS target SET
      description = coalesce(target.description, older.description),
      base_prompt = coalesce(target.base_prompt, older.base_prompt),
      created_at = min(target.created_at, older.created_at)
    FROM legacy_merge.world_asset_image_versions AS older WHERE ${sameIn(IMAGE_VERSION_IDENTITY, 'target', 'older')}`)
}

/** Both stores may have a blob's file under the same id, each in its own folder. */
function indexExistingSourceAssetPaths(db: Database): void {
  const unknownFiles = db.prepare<[], { blob_hash: string; file_path: string }>(`SELECT * FROM legacy_merge.asset_files AS older
    WHERE availability = 'available' AND NOT EXISTS (SELECT 1 FROM main.asset_files AS known WHERE ${sameIn(['blob_hash', 'file_path'], 'known', 'older')})`)
  const insert =
    db.prepare(`INSERT OR IGNORE INTO main.asset_files (id, blob_hash, file_path, availability, last_checked_at, created_at, updated_at)
    VALUES (@id, @blob_hash, @file_path, 'available', @last_checked_at, @created_at, @updated_at)`)
  for (const file of unknownFiles.all()) {
    if (existsSync(file.file_path)) insert.run({ ...file, id: assetFileId('merged_path_', file.blob_hash, file.file_path) })
  }
}
