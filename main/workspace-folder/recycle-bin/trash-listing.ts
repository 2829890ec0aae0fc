/*
 * Turns the item folders on disk into entries, and entries into the list that the user sees.
 * Folders are listed by scope and kind, read in batches, and resolved: a manifest must parse, and
 * a payload or node file that was renamed is looked for before the item is dropped. Such a find
 * changes the entry in memory, the manifest on disk and the store's file paths together, so
 * resolving is not a mere read. Descriptions and picks by id then work on the resolved entries
 * alone.
 */
import { join, posix } from 'node:path'
import type { RecycleBinItem } from '#bridge/local-store/workspace-folder'
import {
  accessibleScopes,
  atomicWriteJson,
  cleanEntityName,
  cleanProjectFileTitle,
  readOptionalDirectoryEntries,
  type WorkspaceScope,
} from '../formats'
import { assertSafeWorkspacePath, lstatOrNull } from '../paths'
import { listDeletedHomes } from './deleted-homes'
import { findLiveEntity, type RecycleBinHost } from './recycle-bin-host'
import { toRecycleBinItem } from './recycle-previews'
import { holdsBlob, relocateRegisteredFiles } from './registered-files'
import {
  type CanvasNodeTrashSnapshot,
  isCanvasNodeTrashSnapshot,
  itemManifestName,
  nodeFileName,
  readTrashEntry,
  TRASH_ITEM_KINDS,
  type TrashEntry,
  type TrashItemKind,
} from './trash-item-format'
import { trashCategoryPath } from './trash-moves'

/**
 * Limits how many item folders are open at a time, as a bin can hold any number.
 */
const ITEMS_AT_ONCE = 32

/** Latest deletion first. */
export function describeTrash(host: RecycleBinHost, entries: readonly TrashEntry[]): RecycleBinItem[] {
  const items = entries.map((entry) => {
    const homes = listDeletedHomes(host, entry, entries)
    return { ...toRecycleBinItem(entry), ...(homes.length > 0 && { homeItemIds: homes.map(({ manifest }) => manifest.id) }) }
  })
  // Items of one parent share one name here. Where the parent is no longer live the value is
  // undefined, and the name recorded at the deletion is used instead.
  const parentNames = new Map(items.map((item) => [item.parentId, findParentName(host, item)]))
  return items
    .map((item) => ({ ...item, parentName: parentNames.get(item.parentId) ?? item.parentName }))
    .sort((one, other) => other.deletedAt.localeCompare(one.deletedAt))
}

/** Its name may have changed since the deletion. */
function findParentName({ store }: RecycleBinHost, { kind, parentId }: RecycleBinItem): string | undefined {
  // The parent of a node is a project, that of an asset a world.
  return parentId ? findLiveEntity(store, kind === 'node' ? 'project' : 'world', parentId)?.name : undefined
}

/** The item folders are the whole truth. What the user has renamed in them is found again, and written into their manifests. */
export async function resolveRecycleBinItems(
  host: RecycleBinHost,
  kinds: readonly TrashItemKind[] = TRASH_ITEM_KINDS,
): Promise<TrashEntry[]> {
  const entries: TrashEntry[] = []
  for (const scope of accessibleScopes(host.store, host.requireActiveRoot())) {
    for (const kind of kinds)
      entries.push(...(await readItems(await listItemFolders(scope, kind), (path) => resolveItem(host, scope, path))))
  }
  // Restoring and deleting pick entries by id, so an id must mean one folder. Three entries with
  // two distinct ids give 2 < 3 and fail the whole listing, instead of silently hiding one of
  // them.
  if (new Set(entries.map(({ manifest }) => manifest.id)).size < entries.length) {
    throw new Error('Duplicate recycle-bin identity; keep both folders and repair the duplicate manifest.')
  }
  return entries
}

/**
 * Reads manifests only: it counts items whose payload is missing too, and adopts no renamed files.
 */
export async function listTrashedEntityIds(scope: WorkspaceScope, kind: TrashItemKind): Promise<string[]> {
  return readItems(await listItemFolders(scope, kind), async (itemPath) => (await readTrashEntry(scope, itemPath))?.manifest.entityId)
}

/** The entries of the ids, and a failure for each id that has none. */
export function pickEntries(all: readonly TrashEntry[], itemIds: readonly string[]) {
  // `delete` is true only the first time, so it both picks the entry and strikes the id off. With
  // entries a and b, the ids b, a and x give a and b, in the order of `all`, and one failure for
  // x.
  const missing = new Set(itemIds)
  const entries = all.filter(({ manifest }) => missing.delete(manifest.id))
  return { entries, failures: [...missing].map((id) => ({ id, message: 'Recycle-bin item no longer exists.' })) }
}

/** Without the folders of items that are still being made. */
export async function listItemFolders(scope: WorkspaceScope, kind: TrashItemKind): Promise<string[]> {
  const category = trashCategoryPath(scope, kind)
  const folders = (await readOptionalDirectoryEntries(category)).filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
  // Checked before any path is handed out; a category without item folders needs no check.
  if (folders.length > 0) await assertSafeWorkspacePath(scope.rootPath, category)
  return folders.map(({ name }) => join(category, name))
}

/** Several at a time, in their order, without those for which nothing is found. */
export async function readItems<Item>(
  itemPaths: readonly string[],
  read: (itemPath: string) => Promise<Item | undefined>,
): Promise<Item[]> {
  const found: (Item | undefined)[] = []
  // Each batch ends before the next begins: 70 paths are read as 32, 32 and 6. One failing read
  // fails the whole call.
  for (let start = 0; start < itemPaths.length; start += ITEMS_AT_ONCE) {
    found.push(...(await Promise.all(itemPaths.slice(start, start + ITEMS_AT_ONCE).map(read))))
  }
  return found.filter((item) => item !== undefined)
}

export async function resolveItem(host: RecycleBinHost, scope: WorkspaceScope, itemPath: string): Promise<TrashEntry | undefined> {
  const entry = await readTrashEntry(scope, itemPath)
  if (!entry) return undefined
  const payload = await lstatOrNull(entry.payloadPath)
  // Adoption updates `entry` in place, so the lines below already see the new payload path.
  if (!payload && !(await adoptRenamedPayload(host, entry))) return undefined
  if (payload?.isSymbolicLink()) await assertSafeWorkspacePath(scope.rootPath, entry.payloadPath)
  const { snapshot } = entry.manifest
  // A node without files is complete with its payload folder alone. One that lists files must
  // still have at least one of them.
  if (!isCanvasNodeTrashSnapshot(snapshot) || snapshot.files.length === 0) return entry
  return (await findNodeFiles(host, entry, snapshot)) ? entry : undefined
}

/**
 * Takes the only other thing in the item's folder for the payload under a new name. With two
 * candidates there is no telling which it is, so nothing changes and the item isn't listed.
 */
async function adoptRenamedPayload({ store }: RecycleBinHost, entry: TrashEntry): Promise<boolean> {
  const { manifest, itemPath, payloadPath } = entry
  const [sole, ...others] = (await readOptionalDirectoryEntries(itemPath)).filter(
    (found) => !found.name.startsWith(itemManifestName) && !found.name.startsWith('.') && !found.isSymbolicLink(),
  )
  if (!sole || others.length > 0) return false
  manifest.payloadName = sole.name
  manifest.displayName = cleanEntityName(sole.name)
  entry.payloadPath = join(itemPath, sole.name)
  await atomicWriteJson(join(itemPath, itemManifestName), manifest)
  // `payloadPath` was read before the change and still holds the old place, which is what the
  // store's records have.
  relocateRegisteredFiles(store, payloadPath, entry.payloadPath)
  return true
}

/** Whether any of the node's files is left. One that was renamed is known by its content. */
async function findNodeFiles({ store }: RecycleBinHost, entry: TrashEntry, snapshot: CanvasNodeTrashSnapshot): Promise<boolean> {
  const { manifest, itemPath, payloadPath } = entry
  const present = new Set((await readOptionalDirectoryEntries(payloadPath)).filter((found) => found.isFile()).map(({ name }) => name))
  // Keeps a file that belongs to one entry from being taken for another. It reads the current
  // names, so a file found in one pass counts as listed in the next: two missing files with equal
  // content need two files.
  const isListed = (name: string) => name === nodeFileName || snapshot.files.some(({ payloadName }) => payloadName === name)
  for (const file of snapshot.files.filter(({ payloadName }) => !present.has(payloadName))) {
    for (const name of present) {
      if (isListed(name) || !(await holdsBlob(join(payloadPath, name), file.blobHash))) continue
      relocateRegisteredFiles(store, join(payloadPath, file.payloadName), join(payloadPath, name))
      file.payloadName = name
      // The new name also holds for the restore: `images/a.png` found as `b.png` goes back to
      // `images/b.png`.
      file.originalRelativePath = posix.join(posix.dirname(file.originalRelativePath), name)
      // The item and its node take their title from the file. Storyboards and files without an
      // index entry leave the titles as they were.
      if (file.index && file.index.kind !== 'storyboard') {
        manifest.displayName = cleanProjectFileTitle(name, file.index.kind)
        snapshot.window.title = manifest.displayName
        file.index.sourceTitle = manifest.displayName
      }
      // Written after each find, so that a failure at a later file doesn't lose the earlier ones.
      await atomicWriteJson(join(itemPath, itemManifestName), manifest)
      break
    }
  }
  // Adopted names are in `present` as well, so a renamed file counts. A folder with nothing but
  // `node.json` left does not.
  return snapshot.files.some(({ payloadName }) => present.has(payloadName))
}
