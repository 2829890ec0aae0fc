import { createHash, randomUUID } from 'node:crypto'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { LocalStoreChange } from '#schema/records/local-store-change'
import { openTestDatabase } from '../db/test-database'
import { LocalStore } from './local-store'
import type { StoreCore } from './store-core'

let migrated: Buffer | undefined

/**
 * A real store in a folder of its own, for the running test. With a user id that account is signed in, so new content goes to
 * its personal workspace. `new LocalStore(store)` opens the same folder again.
 */
export function openTestStore({ userId = null }: { userId?: string | null } = {}): LocalStore {
  const userDataFolder = mkdtempSync(join(tmpdir(), 'tovan-store-'))
  migrated ??= openTestDatabase().serialize()
  writeFileSync(join(userDataFolder, 'tovan-studio.sqlite3'), migrated)
  const store = new LocalStore({ userDataFolder, schemaMode: 'require-current' })
  onTestFinished(() => {
    store.close()
    // Windows keeps a folder while one of its files is still open.
    return rm(userDataFolder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  })
  if (userId !== null) store.setAccessContext(userId)
  return store
}

/** The changes that the store tells from now on, without their times. */
export function recordChanges(store: StoreCore): Omit<LocalStoreChange, 'occurredAt'>[] {
  const changes: Omit<LocalStoreChange, 'occurredAt'>[] = []
  store.subscribe(({ occurredAt: _occurredAt, ...change }) => changes.push(change))
  return changes
}

/** A blob with a real file that the workspace (the one for new content when none is given) may read. Returns its hash. */
export function addTestBlob(store: StoreCore, content = 'image', workspaceId = store.creationWorkspace().id): string {
  const digits = createHash('sha256').update(content).digest('hex')
  const folder = join(store.assetRoot, 'sha256', digits.slice(0, 2))
  const blobHash = `sha256:${digits}`
  const filePath = join(folder, `${digits}.png`)
  mkdirSync(folder, { recursive: true })
  writeFileSync(filePath, content)
  store.repositories.worlds.ensureAssetBlob({ blobHash, kind: 'image', mimeType: 'image/png', sizeBytes: content.length })
  store.db
    .prepare(
      `INSERT INTO asset_files (id, blob_hash, file_path, availability, created_at, updated_at)
      VALUES (?, ?, ?, 'available', '2024-05-01T08:00:00.000Z', '2024-05-01T08:00:00.000Z')`,
    )
    .run(`asset_file_${randomUUID()}`, blobHash, filePath)
  store.blobReferences.bindBlobToWorkspace(blobHash, workspaceId, 'stored_asset', blobHash)
  return blobHash
}
