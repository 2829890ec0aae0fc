/*
 * Adds file rows for media that an earlier adoption listed under this folder though they lie in
 * the account's own. The database is first only read, to collect available rows whose file is
 * missing here but present at the same relative path there. The safety backup is made before
 * anything is written to the database, and only when there are rows to add. The adoption is marked
 * with the new path policy once no file is missing from both places; until then each call searches
 * again.
 */
import { existsSync } from 'node:fs'
import { isAbsolute, join, relative, sep } from 'node:path'
import { readDatabase, unifiedDatabasePath, writeDatabase } from '../database-safety'
import { timestamp } from '../db'
import { MULTI_ROOT_POLICY, readUnifiedAdoption, writeUnifiedAdoption } from './adoption'
import { assetRootIn, legacyAccountPathsForKey } from './earlier-folders'
import { assetFileId } from './tables'

/**
 * Names only the columns used in the code. The rows come from SELECT *, so they also carry
 * created_at and updated_at, which the insert binds.
 */
interface AssetFile {
  id: string
  blob_hash: string
  file_path: string
}

/** The first adoptions pointed every row at this folder's media, though files stayed in the account's. True when it added rows. */
export async function normalizePriorAdoptionAssetPaths(options: {
  userDataDir: string
  ensureSafetyBackup: () => Promise<void>
}): Promise<boolean> {
  const { userDataDir, ensureSafetyBackup } = options
  const adoption = readUnifiedAdoption(userDataDir)
  // Nothing to do without an adoption, or when its policy shows that this work was finished.
  if (!adoption || adoption.assetPathPolicy === MULTI_ROOT_POLICY) return false
  const databasePath = unifiedDatabasePath(userDataDir)
  const { assetRoot } = legacyAccountPathsForKey(userDataDir, adoption.accountKey)
  const { fallbacks, unresolved } = findFallbacks(databasePath, assetRoot, assetRootIn(userDataDir))
  if (fallbacks.length > 0) {
    await ensureSafetyBackup()
    registerFallbacks(databasePath, fallbacks)
  }
  // A file that is nowhere now may be back at the next start.
  if (unresolved === 0) writeUnifiedAdoption(userDataDir, { ...adoption, assetPathPolicy: MULTI_ROOT_POLICY })
  return fallbacks.length > 0
}

function findFallbacks(databasePath: string, sourceRoot: string, targetRoot: string) {
  const found = { fallbacks: [] as AssetFile[], unresolved: 0 }
  readDatabase(databasePath, (db) => {
    const known = db.prepare('SELECT 1 FROM asset_files WHERE blob_hash = ? AND file_path = ?')
    for (const file of db.prepare<[], AssetFile>(`SELECT * FROM asset_files WHERE availability = 'available'`).iterate()) {
      const inRoot = relative(targetRoot, file.file_path)
      // With /d/media as the target root, /d/media/ab/x.png gives ab/x.png and is looked for under
      // the source root, while /d/other/x.png gives ../other/x.png and is skipped. Comparing the
      // whole first segment keeps a name such as ..ab inside. On Windows a path on another drive
      // stays absolute, hence that test.
      if (!inRoot || inRoot.split(sep)[0] === '..' || isAbsolute(inRoot) || existsSync(file.file_path)) continue
      const path = join(sourceRoot, inRoot)
      // Missing in both places: the count keeps the policy from being written, so that the file is
      // looked for again.
      if (!existsSync(path)) found.unresolved += 1
      else if (!known.get(file.blob_hash, path)) {
        // The original row stays and a second one is added for the same blob. Its id is made from
        // the hash and the new path.
        found.fallbacks.push({ ...file, id: assetFileId('legacy_fallback_', file.blob_hash, path), file_path: path })
      }
    }
  })
  return found
}

function registerFallbacks(databasePath: string, fallbacks: AssetFile[]): void {
  writeDatabase(databasePath, (db) => {
    // If the id is already there, for instance on a row no longer marked available, that row is
    // made available again instead of failing the insert.
    const insert = db.prepare(`INSERT INTO asset_files (id, blob_hash, file_path, availability, last_checked_at, created_at, updated_at)
      VALUES (@id, @blob_hash, @file_path, 'available', @now, @created_at, @updated_at)
      ON CONFLICT (id) DO UPDATE SET file_path = @file_path, availability = 'available', last_checked_at = @now, updated_at = @updated_at`)
    const now = timestamp()
    // One transaction for all rows, so a failure leaves none of them behind.
    db.transaction(() => {
      for (const file of fallbacks) insert.run({ ...file, now })
    })()
  })
}
