/*
 * Brings back items whose content was moved out of the recycle bin by hand, and completes items
 * that were left under a temporary name. An emptied item is recognised by what its payload lacks.
 * A node's files are put back into the payload and take the normal restore, while worlds, projects
 * and assets are adopted where they lie. Before that, a folder must carry the right ids in its
 * manifest and an asset's image must have the recorded hash. The item's metadata goes last, so
 * that a failed adoption can be tried again.
 */
import { rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import {
  accessibleScopes,
  readOptionalDirectoryEntries,
  readProjectManifest,
  readWorldManifest,
  temporaryNameMark,
  type WorkspaceScope,
  type WorldAsset,
} from '../formats'
import { assertSafeWorkspacePath, ensureSafeWorkspaceDirectory, isInside, lstatOrNull, pathExists } from '../paths'
import { moveWithoutOverwrite } from '../paths/safe-move'
import { listIds } from './node-document'
import { requireNodeHome, restoreCanvasNodeTrashItem, returnNodeFiles } from './node-restore'
import { findLiveEntity, type RecycleBinHost } from './recycle-bin-host'
import { holdsBlob, registerRecycleMediaFiles, relocateRegisteredFiles } from './registered-files'
import { prepareStoreRestore } from './store-restore'
import {
  isCanvasNodeTrashSnapshot,
  isWorldAssetTrashSnapshot,
  type NodeTrashFile,
  readTrashEntry,
  TRASH_ITEM_KINDS,
  type TrashEntry,
} from './trash-item-format'
import { listItemFolders, readItems } from './trash-listing'
import { cleanupRestoredTrashItem, cleanupTrashItemMetadata, moveTrashPath, trashCategoryPath } from './trash-moves'
import { indexRestoredImage } from './trash-restore'

/**
 * Takes in what the user has dragged out of the recycle bin to its former place. Without `onlyPaths`, the folders of the items
 * to look at, it also finishes the deletions of a program that was killed. One item that fails keeps no other from its turn.
 */
export async function reconcileExternalTrashMoves(host: RecycleBinHost, onlyPaths?: ReadonlySet<string>): Promise<void> {
  for (const scope of accessibleScopes(host.store, host.requireActiveRoot())) {
    // Staged items get their final names first, so that the search below can find them in the same
    // pass.
    if (!onlyPaths) await finishStagedItems(host, scope)
    // Owners come before what they own: a node is restored only into a live project, and an asset
    // only into a live world.
    for (const kind of ['world', 'project', 'node', 'asset'] as const) {
      const folders = (await listItemFolders(scope, kind)).filter((path) => onlyPaths?.has(path) ?? true)
      for (const entry of await readItems(folders, (path) => readWhenEmptied(scope, path, kind))) {
        await (kind === 'node' ? adoptNodeFiles(host, entry) : adoptPayload(host, entry)).catch((error: unknown) =>
          console.warn('[TovanStudio][local-workspace] What left the recycle bin could not be restored.', entry.itemPath, error),
        )
      }
    }
  }
}

/** The manifest of a project holds its whole canvas, so it is not read while the project's folder lies beside it. */
async function readWhenEmptied(scope: WorkspaceScope, itemPath: string, kind: string): Promise<TrashEntry | undefined> {
  // An entry such as `Film.project` in the item's folder is the payload itself, so nothing was
  // dragged out.
  if ((await readOptionalDirectoryEntries(itemPath)).some(({ name }) => name.endsWith(`.${kind}`))) return undefined
  const entry = await readTrashEntry(scope, itemPath)
  if (!entry) return undefined
  const { snapshot } = entry.manifest
  // The image was already missing at deletion and a placeholder fills the payload, so looking for
  // an absent payload would tell nothing. Renaming `missingImage` to `index` lets the adoption
  // treat the item like any other asset.
  if (isWorldAssetTrashSnapshot(snapshot) && snapshot.missingImage) {
    const { missingImage: index, ...rest } = snapshot
    return { ...entry, manifest: { ...entry.manifest, snapshot: { ...rest, index } } }
  }
  // A missing file may have turned up at its old place even though the payload is complete.
  if (isCanvasNodeTrashSnapshot(snapshot) && snapshot.missingFiles?.length) return entry
  const paths = isCanvasNodeTrashSnapshot(snapshot)
    ? snapshot.files.map((file) => join(entry.payloadPath, file.payloadName))
    : [entry.payloadPath]
  // One absent file is enough. A node without files has no paths to test, so it is never taken for
  // emptied.
  return (await Promise.all(paths.map(pathExists))).includes(false) ? entry : undefined
}

async function finishStagedItems(host: RecycleBinHost, scope: WorkspaceScope): Promise<void> {
  const rootPath = host.requireActiveRoot()
  for (const category of TRASH_ITEM_KINDS.map((kind) => trashCategoryPath(scope, kind))) {
    for (const found of await readOptionalDirectoryEntries(category)) {
      if (!found.isDirectory() || !found.name.startsWith(temporaryNameMark)) continue
      const staged = await readTrashEntry(scope, join(category, found.name))
      if (!staged) continue
      // Nothing had reached the item yet, so only its metadata is left to clear away.
      if (!(await pathExists(staged.payloadPath))) {
        await cleanupTrashItemMetadata(staged.itemPath)
        continue
      }
      const itemPath = join(category, found.name.slice(temporaryNameMark.length))
      await moveTrashPath(staged.itemPath, itemPath)
      // The paths in `staged` still point into the folder's temporary name, so the entry needs new
      // ones.
      const entry = { ...staged, itemPath, payloadPath: join(itemPath, staged.manifest.payloadName) }
      if (entry.manifest.kind !== 'node')
        relocateRegisteredFiles(host.store, join(rootPath, entry.manifest.originalRelativePath), entry.payloadPath)
      // The canvas is saved after its nodes' items are made, so this node never left it.
      else if (isOnCanvas(host, entry) && isCanvasNodeTrashSnapshot(entry.manifest.snapshot)) await returnNodeFiles(host, entry)
    }
  }
}

function isOnCanvas({ store }: RecycleBinHost, { manifest: { parentId = '', entityId } }: TrashEntry): boolean {
  return findLiveEntity(store, 'project', parentId) !== null && listIds(store.canvas.getCanvasDocument(parentId)?.windows).has(entityId)
}

/** The files go back into the item for a moment, so that the node is restored in the one way there is. */
async function adoptNodeFiles(host: RecycleBinHost, entry: TrashEntry): Promise<void> {
  // While its project is deleted or its folder can't be found, the item simply waits for a later
  // pass.
  const home = await requireNodeHome(host, entry).catch(() => undefined)
  if (!home || isOnCanvas(host, entry)) return
  // A file that the manifest now lists for another node is not taken away from it.
  const claimed = (await readProjectManifest(home.directory))?.assets.filter(({ windowId }) => windowId !== entry.manifest.entityId) ?? []
  const { files, missingFiles = [] } = home.snapshot
  const returned: { file: NodeTrashFile; place: string; inPayload: string }[] = []
  for (const file of [...files, ...missingFiles]) {
    const { payloadName, originalRelativePath, blobHash } = file
    const [place, inPayload] = [join(home.directory, originalRelativePath), join(entry.payloadPath, payloadName)]
    if (claimed.some(({ relativePath }) => relativePath === originalRelativePath)) continue
    // Skips a file that never left the payload, and a place that holds nothing, a folder or a
    // symbolic link.
    if ((await pathExists(inPayload)) || !(await lstatOrNull(place))?.isFile()) continue
    // A cloud drive brings the item before it takes the file away.
    if (await host.hasStayed(home.directory, originalRelativePath)) continue
    await assertSafeWorkspacePath(home.directory, place)
    // A program that deletes a file before it writes it anew brings an edited one.
    if (missingFiles.includes(file) || (await holdsBlob(place, blobHash))) returned.push({ file, place, inPayload })
  }
  if (returned.length === 0) return
  // With files a and b and missing files c and d, of which only c turned up, the snapshot lists a,
  // b and c. A listed file that is not in the payload is passed over by the restore, so a and b
  // may stay listed either way.
  const snapshot = { ...home.snapshot, files: [...files, ...missingFiles.filter((file) => returned.some((each) => each.file === file))] }
  // The user may have dragged out the payload folder itself.
  await ensureSafeWorkspaceDirectory(entry.scope.rootPath, entry.payloadPath)
  try {
    for (const { place, inPayload } of returned) await moveWithoutOverwrite(place, inPayload)
    await restoreCanvasNodeTrashItem(host, { ...entry, manifest: { ...entry.manifest, snapshot } })
  } catch (error) {
    for (const { place, inPayload } of returned) {
      // The failure may have come before some files were moved in, and a former place may have
      // been filled since. A file whose place is taken stays in the payload.
      if ((await pathExists(inPayload)) && !(await pathExists(place))) await moveWithoutOverwrite(inPayload, place)
    }
    throw error
  }
}

async function adoptPayload(host: RecycleBinHost, entry: TrashEntry): Promise<void> {
  const { store } = host
  const { manifest, scope } = entry
  // This path counts from the active root, whereas a node's files are listed relative to their
  // project folder.
  const place = join(host.requireActiveRoot(), manifest.originalRelativePath)
  if (manifest.snapshot === undefined || !isInside(scope.rootPath, place) || !(await pathExists(place))) return
  await assertSafeWorkspacePath(scope.rootPath, place)
  const record = prepareStoreRestore(store, entry)
  const owner = manifest.kind === 'project' ? 'project' : 'world'
  // For an asset the parent is its world; an item without a parent is its own owner.
  const ownerId = manifest.parentId ?? manifest.entityId
  const isLive = findLiveEntity(store, owner, ownerId) !== null
  // An asset needs its world to be live and its image to match the recorded hash. A world or
  // project is known by the manifest in its folder, whatever the folder's content is otherwise.
  const isItsOwn =
    manifest.kind === 'asset'
      ? isLive && record.image && (await holdsBlob(place, record.image.index.blobHash))
      : await isEntityFolder(entry, place)
  if (!isItsOwn) return
  // An image lies either in its asset folder or directly in the world's folder. If `folderName` is
  // `images`, both `World/images/a.png` and `World/a.png` lead to `World`.
  const directory = basename(dirname(place)) === record.image?.folderName ? dirname(dirname(place)) : dirname(place)
  const worldManifest = record.image && (await readWorldManifest(directory))
  // Another asset may have been made of the same image meanwhile.
  const isClaimed = ({ relativePath, entityId }: WorldAsset) => join(directory, relativePath) === place && entityId !== manifest.entityId
  if (worldManifest?.assets.some(isClaimed)) return

  // The checks that can turn the item down without an error all lie above, so from here on it is
  // taken over.
  await registerRecycleMediaFiles(store, entry, place)
  // A world or project that is already live keeps the record it has. For an asset, `isLive` speaks
  // of its world, so its own record is restored regardless.
  if (record.image || !isLive) record.restore(record.name, place)
  if (record.image && worldManifest) await indexRestoredImage(directory, worldManifest, record.image.index, place, record.name)
  host.markDirty(owner, ownerId)
  relocateRegisteredFiles(store, entry.payloadPath, place)
  // Only the placeholder of a missing image is still there.
  if (manifest.kind === 'asset') await rm(entry.payloadPath, { force: true })
  // Kept for the end, because an error in an earlier step must leave the metadata for another
  // attempt.
  await cleanupRestoredTrashItem(entry)
}

/**
 * The workspace id has to match as well as the entity's own. A folder whose manifest can't be
 * found fails the first comparison and counts as foreign.
 */
async function isEntityFolder({ manifest: { kind, entityId }, scope }: TrashEntry, directory: string): Promise<boolean> {
  const manifest = await (kind === 'project' ? readProjectManifest(directory) : readWorldManifest(directory))
  return manifest?.workspaceId === scope.workspace.id && ('projectId' in manifest ? manifest.projectId : manifest.worldId) === entityId
}
