import { stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { type CanvasWindow, createEmptyDocument } from '#schema/canvas/canvas-document'
import { findFreePosition } from '#schema/canvas/free-position'
import { createUniqueNodeTitle, findDuplicateWindowTitle } from '#schema/canvas/node-titles'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import { type JsonRecord, toText } from '#schema/record-reading'
import { rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import { withoutUnsubmittedGeneration } from '../../store/packages/executable-generation'
import {
  atomicWriteJson,
  isMediaKind,
  type ProjectAsset,
  projectManifestName,
  readMediaVersionList,
  readProjectManifest,
  type WorkspaceScope,
  writeMediaVersionList,
} from '../formats'
import { assertSafeWorkspacePath, ensureSafeWorkspaceDirectory, manifestPath, pathExists } from '../paths'
import { moveWithoutOverwrite } from '../paths/safe-move'
import { asOwnStoryboard, copyWithOwnIdentities, listIds, withRestoredNode } from './node-document'
import { findLiveEntity, type RecycleBinHost, requireEntityPlace } from './recycle-bin-host'
import { holdsBlob, registerVerifiedFile, relocateRegisteredFiles } from './registered-files'
import {
  type CanvasNodeTrashSnapshot,
  isCanvasNodeTrashSnapshot,
  type NodeTrashFile,
  readTrashEntry,
  type TrashEntry,
} from './trash-item-format'
import { listItemFolders, readItems, resolveItem } from './trash-listing'
import { cleanupRestoredTrashItem, moveToRestoredTarget } from './trash-moves'

export const INCOMPLETE_ITEM = 'Recovery metadata is incomplete. Files were preserved; open the item in the file manager to inspect it.'

interface MovedFile {
  file: NodeTrashFile
  source: string
  target: string
}

interface ItemOwner {
  itemPath: string
  nodeId: string
  projectId: string | undefined
  deletedAt: string
}

/** Whose node each item folder holds. That never changes, and it is asked with every node that a canvas gains. */
const knownOwners = new WeakMap<RecycleBinHost['store'], Map<string, Map<string, ItemOwner>>>()

/** Puts the node back on its canvas, and answers its title. */
export function restoreCanvasNodeTrashItem(host: RecycleBinHost, entry: TrashEntry): Promise<string> {
  const { canvas } = host.store
  return restoreFiles(host, entry, ({ projectId, replaced, window: removed, connections, groups }) => {
    const stored = canvas.getCanvasDocumentSnapshot(projectId)
    const document = stored?.document ?? createEmptyDocument('solo')
    // The node that replaced work was taken from is gone, and may come back, too. Any other may have had its identity given away.
    const isOther = replaced !== undefined || listIds(document.windows).has(removed.id)
    const { copy, ids } = isOther ? copyWithOwnIdentities(removed) : { copy: removed, ids: new Map<string, string>() }
    const save = () => {
      const own = replaced?.shotIds ? asOwnStoryboard(copy, entry.manifest.displayName) : copy
      const { windows = [] } = readCanvasDocument(document, 'solo') ?? {}
      const title = findTitle(own, windows)
      const window = withoutUnsubmittedGeneration({ ...own, ...findPlace(own, windows), ...(title !== undefined && { title }) })
      const restored = withRestoredNode(document, { window, ...rewriteJsonValue({ connections, groups }, ids) })
      if (!canvas.saveCanvasDocumentIfRevision(projectId, restored, stored?.revision ?? 0).saved) {
        throw new Error('Project changed during recovery. Its files were kept in the recycle bin; retry recovery.')
      }
      return title
    }
    return { windowId: toText(copy.id), save }
  })
}

/** Prompts mention a node by its title. Nothing where it can keep that. Those of assets are called like these, however many there are. */
function findTitle(node: JsonRecord, windows: CanvasWindow[]): string | undefined {
  const [type, title] = [toText(node.type), toText(node.title)]
  const isTaken = type !== 'world-asset' && findDuplicateWindowTitle(windows, type, title)
  return isTaken ? createUniqueNodeTitle(title, type, windows) : undefined
}

/** Two that stand in one place look like one. */
function findPlace({ x, y, width, height }: JsonRecord, windows: readonly CanvasWindow[]): { x: number; y: number } | undefined {
  const isHidden = windows.some((other) => other.x === x && other.y === y)
  return isHidden ? findFreePosition({ x: Number(x), y: Number(y) }, { width: Number(width), height: Number(height) }, windows) : undefined
}

/** For a node that is on its canvas again, or never left it. */
export async function returnNodeFiles(host: RecycleBinHost, entry: TrashEntry): Promise<void> {
  await restoreFiles(host, entry)
}

/** For nodes that a canvas has gained: those that come back by an undo get their files, and leave the recycle bin. */
export async function returnCanvasNodeFiles(host: RecycleBinHost, projectId: string, nodeIds: Iterable<string>): Promise<void> {
  const { scope } = requireEntityPlace(host, 'project', projectId)
  const wanted = new Set(nodeIds)
  const items = (await listItemOwners(host, scope)).filter((owner) => owner.projectId === projectId && wanted.has(owner.nodeId))
  for (const { itemPath, nodeId } of items.sort((one, other) => other.deletedAt.localeCompare(one.deletedAt))) {
    const entry = wanted.has(nodeId) ? await resolveItem(host, scope, itemPath) : undefined
    if (!entry || !isCanvasNodeTrashSnapshot(entry.manifest.snapshot)) continue
    wanted.delete(nodeId)
    await returnNodeFiles(host, entry)
  }
}

async function listItemOwners({ store }: RecycleBinHost, scope: WorkspaceScope): Promise<ItemOwner[]> {
  const byWorkspace = knownOwners.get(store) ?? new Map<string, Map<string, ItemOwner>>()
  const known = byWorkspace.get(scope.workspace.id)
  const owners = await readItems(await listItemFolders(scope, 'node'), async (itemPath) => {
    if (known?.has(itemPath)) return known.get(itemPath)
    // An item that can't be read must not keep anybody from adding a node.
    const { manifest } = (await readTrashEntry(scope, itemPath).catch(() => undefined)) ?? {}
    return manifest && { itemPath, nodeId: manifest.entityId, projectId: manifest.parentId, deletedAt: manifest.deletedAt }
  })
  knownOwners.set(store, byWorkspace.set(scope.workspace.id, new Map(owners.map((owner) => [owner.itemPath, owner]))))
  return owners
}

/**
 * `prepare` runs before anything moves. It answers the id that the node has from now on, and what runs last, which answers the node's title if
 * that is another one.
 */
async function restoreFiles(
  host: RecycleBinHost,
  entry: TrashEntry,
  prepare?: (snapshot: CanvasNodeTrashSnapshot) => { windowId: string; save: () => string | undefined },
): Promise<string> {
  const { store } = host
  const { snapshot, directory } = await requireNodeHome(host, entry)
  const { entityId } = entry.manifest
  const { windowId, save } = prepare?.(snapshot) ?? { windowId: entityId }
  const manifest = await readProjectManifest(directory)
  if (!manifest) throw new Error('Project manifest is unavailable.')
  const moved: MovedFile[] = []
  let title: string | undefined
  try {
    for (const file of snapshot.files) {
      const [source, requested] = [join(entry.payloadPath, file.payloadName), join(directory, file.originalRelativePath)]
      if (!(await pathExists(source))) continue
      await assertSafeWorkspacePath(entry.payloadPath, source)
      await ensureSafeWorkspaceDirectory(directory, dirname(requested))
      const target = await moveToRestoredTarget(source, requested)
      moved.push({ file, source, target })
      relocateRegisteredFiles(store, source, target)
      await registerWhenUnknown(host, entry, file, target)
    }
    const indexed = await Promise.all(
      moved.flatMap(({ file, target }) => (file.index ? reindex({ ...file.index, windowId }, directory, target) : [])),
    )
    const others = manifest.assets.filter(
      (asset) => asset.windowId !== windowId || !moved.some(({ file }) => file.index?.relativePath === asset.relativePath),
    )
    await atomicWriteJson(join(directory, projectManifestName), { ...manifest, assets: [...others, ...indexed] })
    title = save?.()
  } catch (error) {
    for (const { source, target } of moved.toReversed()) {
      await moveWithoutOverwrite(target, source)
      relocateRegisteredFiles(store, target, source)
    }
    await atomicWriteJson(join(directory, projectManifestName), manifest)
    throw error
  }
  host.markDirty('project', snapshot.projectId)
  await listVersionsAgain(directory, snapshot.projectId, entityId, moved)
  await cleanupRestoredTrashItem(entry)
  return title ?? entry.manifest.displayName
}

export async function requireNodeHome(host: RecycleBinHost, { manifest, scope }: TrashEntry) {
  const { snapshot, entityId, parentId, parentName } = manifest
  if (!isCanvasNodeTrashSnapshot(snapshot)) throw new Error(INCOMPLETE_ITEM)
  const project = findLiveEntity(host.store, 'project', snapshot.projectId)
  if (!project) throw new Error(`Restore project “${parentName ?? snapshot.projectId}” first.`)
  if (snapshot.window.id !== entityId || snapshot.projectId !== parentId || project.workspaceId !== scope.workspace.id) {
    throw new Error('Node recovery identity mismatch.')
  }
  const directory = await host.findEntityDirectory(scope, 'project', snapshot.projectId)
  if (!directory) throw new Error('The original project folder could not be found.')
  return { snapshot, directory }
}

/** A store that is newer than the item has never heard of its media. */
async function registerWhenUnknown({ store }: RecycleBinHost, { scope }: TrashEntry, { blobHash, index }: NodeTrashFile, filePath: string) {
  if ((index && !isMediaKind(index.kind)) || store.blobs.getAssetFile(blobHash) || !(await holdsBlob(filePath, blobHash))) return
  await registerVerifiedFile(store, { blobHash, filePath }, scope.workspace.id)
}

async function reindex(index: ProjectAsset, directory: string, path: string): Promise<ProjectAsset> {
  const { size, mtimeMs } = await stat(path)
  // A file that was edited keeps its old stamp, so that the next scan takes the edit in.
  const isUnchanged = size === index.sizeBytes && (mtimeMs === index.modifiedAtMs || (await holdsBlob(path, index.blobHash)))
  return {
    ...index,
    relativePath: manifestPath(directory, path),
    ...(isUnchanged && { modifiedAtMs: mtimeMs }),
  }
}

async function listVersionsAgain(directory: string, projectId: string, windowId: string, moved: readonly MovedFile[]): Promise<void> {
  const returned = moved
    .filter(({ file }) => !file.index)
    .map(({ file, target }) => ({ fileName: basename(target), windowId, blobHash: file.blobHash, isCurrent: false as const }))
  if (returned.length === 0) return
  const others = (await readMediaVersionList(directory)).filter(({ fileName }) => !returned.some((file) => file.fileName === fileName))
  await writeMediaVersionList(directory, projectId, [...others, ...returned])
}
