import { existsSync } from 'node:fs'
import { join } from 'node:path'
import {
  hashDatabaseSnapshot,
  hashSnapshotFile,
  isSha256,
  isSwapPending,
  readDatabase,
  readJsonFile,
  rmDatabaseFiles,
  unifiedDatabasePath,
  validateSqliteDatabase,
  withDatabaseCopy,
  writeJsonFile,
} from '../database-safety'
import { timestamp } from '../db'
import { renameSyncWithWindowsRetry } from '../platform/shared-files'
import { accountStagingPath } from './account-import'
import { holdsAccountStore } from './adopted-rows'
import { ADOPTION_FILE, CLAIM_FILE, legacyAccountPathsForKey } from './earlier-folders'

/** A blob may have files in several folders. */
export const MULTI_ROOT_POLICY = 'multi_root_v1'

/** Which account's database has become the one database. */
export interface UnifiedStoreAdoption {
  accountKey: string
  sourceSnapshotSha256?: string
  assetPathPolicy?: unknown
}

/** The database as it was before an account's took its place. Never changed, never removed. */
export const preAdoptionPath = (userDataDir: string) => join(userDataDir, 'tovan-studio.before-unified-workspace.sqlite3')

export function readUnifiedAdoption(userDataDir: string): UnifiedStoreAdoption | null {
  const path = join(userDataDir, ADOPTION_FILE)
  if (!existsSync(path)) return null
  const record = readJsonFile(path) ?? {}
  const { accountKey, sourceSnapshotSha256 } = record
  // Taken for absent, it would let the account's old database replace all that was made since.
  if (typeof accountKey !== 'string' || !accountKey) throw new Error('The record of the adopted account store cannot be read.')
  return { ...record, accountKey, sourceSnapshotSha256: isSha256(sourceSnapshotSha256) ? sourceSnapshotSha256 : undefined }
}

export function writeUnifiedAdoption(userDataDir: string, record: UnifiedStoreAdoption): void {
  writeJsonFile(join(userDataDir, ADOPTION_FILE), record)
}

/** At most once for a folder. What its database held until now is saved, and merged back later in the start. */
export async function adoptClaimedAccountStoreAsUnified({ userDataDir }: { userDataDir: string }): Promise<boolean> {
  if (readUnifiedAdoption(userDataDir) || isSwapPending(userDataDir)) return false
  const accountKey = readJsonFile(join(userDataDir, CLAIM_FILE))?.accountKey
  if (typeof accountKey !== 'string' || !accountKey) return false
  const claimedPath = legacyAccountPathsForKey(userDataDir, accountKey).databasePath
  if (!existsSync(claimedPath)) return false

  const databasePath = unifiedDatabasePath(userDataDir)
  const record = { version: 1, accountKey, userId: null, adoptedAt: timestamp() }
  if (existsSync(databasePath) && readDatabase(databasePath, (db) => holdsAccountStore(db, accountKey))) {
    // Only the record was lost. Adopting again would throw away all that was made since.
    writeUnifiedAdoption(userDataDir, record)
    return false
  }
  const copy = accountStagingPath(databasePath)
  await withDatabaseCopy(claimedPath, copy, async () => {
    const sourceSnapshotSha256 = await hashSnapshotFile(copy)
    await savePreAdoptionDatabase(userDataDir, await hashDatabaseSnapshot(copy))
    rmDatabaseFiles(databasePath)
    renameSyncWithWindowsRetry(copy, databasePath)
    validateSqliteDatabase(databasePath)
    writeUnifiedAdoption(userDataDir, { ...record, sourceSnapshotSha256, assetPathPolicy: MULTI_ROOT_POLICY })
  })
  return true
}

async function savePreAdoptionDatabase(userDataDir: string, adoptedSha256: string): Promise<void> {
  const [databasePath, saved] = [unifiedDatabasePath(userDataDir), preAdoptionPath(userDataDir)]
  if (existsSync(saved)) return validateSqliteDatabase(saved)
  if (!existsSync(databasePath)) return
  // An empty file passes for a sound database, so only a finished copy gets the name.
  const temporary = `${saved}.tmp`
  await withDatabaseCopy(databasePath, temporary, async () => {
    // Left by an adoption that was cut short, the account's own rows would be merged back as everybody's.
    if ((await hashSnapshotFile(temporary)) !== adoptedSha256) renameSyncWithWindowsRetry(temporary, saved)
  })
}
