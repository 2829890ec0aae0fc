import { rm } from 'node:fs/promises'
import type { WorldBundle } from '#schema/records/world'
import type { WorkspaceScope } from '../formats'
import { retireMediaFile } from '../mirror/media-files'
import { pathExists } from '../paths'
import {
  cleanupTrashItemMetadata,
  isWorldAssetTrashSnapshot,
  listItemFolders,
  readItems,
  readTrashEntry,
  type TrashEntry,
} from '../recycle-bin'
import type { FolderContext } from '../service/folder-context'

/**
 * An asset that another device or an agent has brought back is no longer in the recycle bin. `described` is the world as its file had it
 * before. Earlier deletions of the asset, and of its pictures, stay there.
 */
export async function takeReturnedAssets(
  context: FolderContext,
  scope: WorkspaceScope,
  described: WorldBundle,
  now: WorldBundle,
): Promise<void> {
  const known = new Set(listAssetIds(described))
  const returned = new Set(listAssetIds(now).filter((id) => !known.has(id)))
  if (returned.size === 0) return
  const entries = await readItems(await listItemFolders(scope, 'asset'), (itemPath) =>
    readTrashEntry(scope, itemPath).catch(() => undefined),
  )
  for (const entry of entries.sort((one, other) => other.manifest.deletedAt.localeCompare(one.manifest.deletedAt))) {
    if (isWorldAssetTrashSnapshot(entry.manifest.snapshot) && returned.delete(entry.manifest.entityId)) await dissolveItem(context, entry)
  }
}

/** Its picture may be the only copy, and is put back into the world's folder from the media store. */
async function dissolveItem(context: FolderContext, { manifest, itemPath, payloadPath }: TrashEntry): Promise<void> {
  const index = isWorldAssetTrashSnapshot(manifest.snapshot) ? manifest.snapshot.index : undefined
  if (!index) await rm(payloadPath, { force: true })
  else if (await pathExists(payloadPath)) await retireMediaFile(context, { blobHash: index.blobHash, filePath: payloadPath })
  await cleanupTrashItemMetadata(itemPath)
}

const listAssetIds = ({ characters, scenes, props }: WorldBundle) => [...characters, ...scenes, ...props].map(({ id }) => id)
