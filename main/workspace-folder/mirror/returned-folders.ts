import { type EntityKind, readEntityId, type WorkspaceScope } from '../formats'
import { moveWithoutOverwrite } from '../paths/safe-move'
import { cleanupTrashItemMetadata, listItemFolders, readItems, readTrashEntry, relocateRegisteredFiles } from '../recycle-bin'
import type { FolderContext } from '../service/folder-context'

/**
 * A project or World that another device has brought back is no longer in the recycle bin. Its folder returns as it was, with the files
 * that only the user knows of. False when the recycle bin has none.
 */
export async function takeReturnedFolder(
  { store }: FolderContext,
  scope: WorkspaceScope,
  kind: EntityKind,
  id: string,
  directory: string,
): Promise<boolean> {
  const entries = await readItems(await listItemFolders(scope, kind), (itemPath) => readTrashEntry(scope, itemPath).catch(() => undefined))
  const [latest] = entries
    .filter(({ manifest }) => manifest.entityId === id)
    .sort((one, other) => other.manifest.deletedAt.localeCompare(one.manifest.deletedAt))
  if (!latest || (await readEntityId(latest.payloadPath, kind)) !== id) return false
  await moveWithoutOverwrite(latest.payloadPath, directory)
  relocateRegisteredFiles(store, latest.payloadPath, directory)
  await cleanupTrashItemMetadata(latest.itemPath)
  return true
}
