/*
 * Makes an older edition's database the unified one when that is missing or has no user rows. The
 * import works on a copy beside the database: it is hashed, given the newer settings, validated
 * and then renamed into place, while the previous database waits under a fixed name. Those names
 * tell the next start what an interrupted import left behind. Leftovers are therefore reconciled
 * before anything asks whether a database exists.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import {
  flushFile,
  hashDatabaseSnapshot,
  hashSnapshotFile,
  isSwapPending,
  listMatching,
  moveDatabaseAside,
  moveDatabaseBack,
  readDatabase,
  removeCompanions,
  rmDatabaseFiles,
  rollBackInterruptedWrite,
  unifiedDatabasePath,
  validateSqliteDatabase,
  withDatabaseCopy,
  writeDatabase,
} from '../database-safety'
import { schemaObjectExists } from '../db'
import { renameSyncWithWindowsRetry } from '../platform/shared-files'
import { countUserRows, findPreferredLegacyDatabase } from './database-profile'
import { getLegacyUserDataPaths, migrateLegacyRuntimeFiles } from './earlier-folders'
import { importMarkerPath, readImportMarker, writeImportMarker } from './import-marker'
import type { Row } from './tables'

const EARLIER_DISPLACED = /^tovan-studio\.sqlite3\.empty-[0-9a-f-]{36}$/
const OBSOLETE_STAGING = /^legacy-merge-[0-9a-f-]{36}\.sqlite3$/

/**
 * Both paths lie in the database's own folder, so the exchange is a matter of renaming within it.
 */
const importCopyPath = (databasePath: string) => `${databasePath}.legacy-import`
const displacedPath = (databasePath: string) => `${databasePath}.before-legacy-import`

/** The first step of a start: where nothing was made yet, an earlier edition's database becomes this one's. That file is only read. */
export async function prepareLocalStoreFiles(userDataDir: string): Promise<void> {
  mkdirSync(userDataDir, { recursive: true })
  // `readImportMarker` gives undefined for a broken marker as for none. Taken for none, it would
  // allow a second import.
  if (existsSync(importMarkerPath(userDataDir)) && !readImportMarker(userDataDir))
    throw new Error('Legacy local-store import marker is invalid.')
  rollBackInterruptedWrite(unifiedDatabasePath(userDataDir))
  // Must precede the search for older stores: with the database still moved aside, this would look
  // like a first start.
  reconcileLegacyImportCutover(unifiedDatabasePath(userDataDir))
  if (getLegacyUserDataPaths(userDataDir).some((folder) => existsSync(folder))) await takeOverEarlierFolders(userDataDir)
}

async function takeOverEarlierFolders(userDataDir: string): Promise<void> {
  const databasePath = unifiedDatabasePath(userDataDir)
  if (isSwapPending(userDataDir)) return
  const hasDatabase = existsSync(databasePath)
  const isUnused = !hasDatabase || readDatabase(databasePath, countUserRows) === 0
  const marker = readImportMarker(userDataDir)
  // A source already confirmed is left out only while there is a database. If that is gone, the
  // same source can be imported again.
  const older = findPreferredLegacyDatabase(userDataDir, {
    except: hasDatabase && marker?.retained ? marker.sourceDatabasePath : undefined,
    skipsDamaged: !isUnused,
  })
  migrateLegacyRuntimeFiles(userDataDir, older && dirname(older.path), { includeDatabaseIdentityFiles: isUnused })
  // Without a database even an empty older one is taken; an existing unused one gives way only to
  // one with rows. With 0 rows on both sides, nothing is replaced.
  if (older && isUnused && (!hasDatabase || older.userRows > 0)) await importLegacyDatabase(userDataDir, older.path)
}

async function importLegacyDatabase(userDataDir: string, sourcePath: string): Promise<void> {
  const databasePath = unifiedDatabasePath(userDataDir)
  const [copy, displaced] = [importCopyPath(databasePath), displacedPath(databasePath)]
  // Rows that a damaged database fails to show must not be thrown away with it.
  if (existsSync(databasePath)) validateSqliteDatabase(databasePath)
  // Read now, because this file is moved aside and deleted further down.
  const settings = existsSync(databasePath) ? readLocalSettings(databasePath) : []

  await withDatabaseCopy(sourcePath, copy, async () => {
    // Must come before the settings are applied: they change the copy, and its hash would no
    // longer equal the source's.
    const snapshotSha256 = await hashSnapshotFile(copy)
    applyNewerLocalSettings(copy, settings)
    validateSqliteDatabase(copy)
    // Only the main file is renamed, so it has to be complete and on disk by itself.
    removeCompanions(copy)
    flushFile(copy)
    // Before it takes its place, so that the next start can import all of it.
    if ((await hashDatabaseSnapshot(sourcePath)) !== snapshotSha256)
      throw new Error('Legacy database changed while it was being imported; close the older client before retrying.')
    try {
      moveDatabaseAside(databasePath, displaced)
      renameSyncWithWindowsRetry(copy, databasePath)
    } catch (error) {
      // If moving aside failed, the database may still be in place and must not be overwritten. It
      // is restored only when its path is empty.
      if (!existsSync(databasePath)) moveDatabaseBack(displaced, databasePath)
      throw error
    }
    rmDatabaseFiles(displaced)
    // Should the program stop just before this, the rows are in place without a marker.
    // `mergeDisjointLegacyStoreIfNeeded` can then find the store contained and write it.
    writeImportMarker(userDataDir, sourcePath, snapshotSha256)
  })
}

/** The full check takes seconds on a large database, so it runs only when there is something to remove. */
function reconcileLegacyImportCutover(databasePath: string): void {
  const folder = dirname(databasePath)
  const displaced = displacedPath(databasePath)
  // An unfinished copy can always go, since its source was only read.
  rmDatabaseFiles(importCopyPath(databasePath))
  if (!existsSync(databasePath)) {
    // No database here means the exchange stopped halfway. The fixed name is preferred; among the
    // earlier names a single file is put back, while two leave no way to choose.
    const [previous, another] = existsSync(displaced) ? [displaced] : listMatching(folder, EARLIER_DISPLACED)
    if (another) throw new Error('Multiple interrupted legacy-import databases require manual recovery.')
    if (!previous) return
    moveDatabaseBack(previous, databasePath)
  }
  const leftovers = [displaced, ...listMatching(folder, EARLIER_DISPLACED), ...listMatching(folder, OBSOLETE_STAGING)]
  if (!leftovers.some((path) => existsSync(path))) return
  // A leftover may be the last good copy, so a database that fails this check keeps them all.
  validateSqliteDatabase(databasePath)
  leftovers.forEach(rmDatabaseFiles)
}

function readLocalSettings(path: string): Row[] {
  return readDatabase(path, (db) =>
    schemaObjectExists(db, 'local_settings') ? db.prepare<[], Row>('SELECT key, value_json, updated_at FROM local_settings').all() : [],
  )
}

function applyNewerLocalSettings(path: string, settings: Row[]): void {
  writeDatabase(path, (db) => {
    if (!schemaObjectExists(db, 'local_settings')) return
    // A missing key is added, and an existing one is replaced only by a strictly later time:
    // `10:00` in the copy stays against `09:00` or `10:00`, and yields to `11:00` of the same day.
    const apply = db.prepare(`INSERT INTO local_settings (key, value_json, updated_at) VALUES (@key, @value_json, @updated_at)
      ON CONFLICT (key) DO UPDATE SET value_json = excluded.value_json, updated_at = excluded.updated_at WHERE excluded.updated_at > updated_at`)
    db.transaction(() => {
      for (const setting of settings) apply.run(setting)
    })()
  })
}
