import { rmdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { LocalStore } from '../../store'
import { collectSyncBlobHashes } from '../../store/blobs/collect-blob-hashes'
import { workspaceMediaRoot } from '../formats'
import { isInside } from '../paths'
import { groupFileLocations, type RecycleBinHost, resolveRecycleBinItems } from '../recycle-bin'
import { assertSafeDescendant } from './legacy-media'

/** Films that were exported anew or edited since. */
export async function releaseReplacedFilms(host: RecycleBinHost): Promise<void> {
  const { blobReclamation } = host.store
  if (!blobReclamation.hasReplacedFilms()) return
  const trashed = await resolveRecycleBinItems(host)
  blobReclamation.releaseReplacedFilms(trashed.flatMap(({ manifest }) => [...collectSyncBlobHashes(manifest.snapshot)]))
}

/** Deletes the blobs that nothing refers to and that lie nowhere but in the workspace's media store. Answers how many. */
export async function collectWorkspaceCasGarbage(store: LocalStore, workspaceRoot: string): Promise<number> {
  const collectionRoot = join(workspaceMediaRoot(workspaceRoot), 'sha256')
  await assertSafeDescendant(workspaceRoot, collectionRoot)
  // Only spares the question for most blobs: the store decides, in one step with the deletion.
  const referenced = new Set(store.blobs.listAccessibleAssetBlobHashes())
  let deletedCount = 0
  for (const [blobHash, paths] of groupFileLocations(store)) {
    if (referenced.has(blobHash) || !paths.every((path) => isInside(collectionRoot, path))) continue
    for (const path of paths) await assertSafeDescendant(workspaceRoot, path)
    if (!store.blobReclamation.deleteUnreferencedCasBlob(blobHash, paths)) continue
    deletedCount++
    for (const folder of paths.map(dirname)) if (folder !== collectionRoot) removeWhenEmpty(folder)
  }
  return deletedCount
}

function removeWhenEmpty(folder: string): void {
  try {
    rmdirSync(folder)
  } catch {
    // It holds other blobs.
  }
}
