import { join } from 'node:path'
import { isCanvasDocument } from '#schema/canvas/read-canvas-document'
import { isEqual } from '#schema/is-equal'
import { isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'
import { collectSyncBlobHashes } from '../../store/blobs/collect-blob-hashes'
import { isArriving } from '../mirror/shared-histories'
import { unlessHeld } from '../mirror/held-files'
import { compareWithEntry } from '../mirror/indexed-files'
import { assertFree } from '../paths/safe-move'
import { listTrashedEntityIds, moveCanvasNodesToRecycleBin, type RecycleBinHost, returnCanvasNodeFiles } from '../recycle-bin'
import type { EntityFolder } from '../scanning/capture'
import type { FolderContext, RemovedNodes } from '../service/folder-context'
import { listNodes } from './node-content'
import { writeNodeFiles } from './node-files'
import { isCanvasEditedOutside, openProjectFolder, type ProjectFolder } from './project-folder'
import { writeManifest } from './write-project'

/** To be told of a save that the folder has yet to follow. Answers whether the canvas has lost a node by it. */
export function noteRemovedNodes(
  { store, removedNodes }: FolderContext,
  projectId: string,
  before: JsonRecord | null,
  after: JsonRecord,
): boolean {
  const present = listNodeIds(after)
  const removed = listNodes(before).filter(({ id }) => !present.has(id))
  if (!before || removed.length === 0) return false
  const noted = removedNodes.get(projectId) ?? new Map<string, JsonRecord>()
  for (const { id } of removed) noted.set(id, before)
  removedNodes.set(projectId, noted)
  // Until the item is made, nothing else refers to them.
  store.blobReclamation.keepForUndo(collectSyncBlobHashes(removed))
  return true
}

/**
 * The nodes that the canvas has lost, whoever removed them, go to the recycle bin, whole and with their files. Those that have
 * come back by an undo get their files again. Answers the folder as it is afterwards.
 */
export async function followNodes(
  context: FolderContext,
  host: RecycleBinHost,
  found: EntityFolder,
  projectId: string,
): Promise<ProjectFolder> {
  const { store, removedNodes } = context
  const folder = await openProjectFolder(context, found, projectId)
  await store.canvas.readAhead(projectId)
  const document = store.canvas.peekCanvasDocument(projectId)
  if (!document) return folder
  const present = listNodeIds(document)
  const indexed = new Set(folder.manifest.assets.map(({ windowId }) => windowId))
  const noted = new Map([...readAwaitedNodes(context, projectId), ...(removedNodes.get(projectId) ?? [])])
  const removed = new Map([...noted].filter(([id]) => !present.has(id)))
  removedNodes.delete(projectId)
  const recycle = async () => {
    // While another computer's work arrives, its manifest and its canvas may be of different times.
    if (!isArriving(context, folder) && [...indexed].some((id) => !present.has(id) && !removed.has(id))) {
      for (const [id, described] of await readDescribedNodes(context, folder, indexed))
        if (!present.has(id) && !removed.has(id)) removed.set(id, described)
    }
    if (removed.size > 0) await recycleNodes(context, host, folder, document, removed)
    return true
  }
  let isDone = false
  try {
    isDone = await unlessHeld(context, recycle, false)
  } finally {
    if (!isDone) removedNodes.set(projectId, new Map([...removed, ...(removedNodes.get(projectId) ?? [])]))
    keepAwaitedNodes(context, projectId, isDone ? new Map() : removed)
  }
  // What another computer has deleted hasn't come back, and is still to be taken off this canvas.
  const returned = isCanvasEditedOutside(context, folder) ? [] : [...present].filter((id) => !indexed.has(id))
  if (returned.length > 0) await returnCanvasNodeFiles(host, projectId, await withoutLeaving(context, folder, returned))
  return openProjectFolder(context, found, projectId)
}

/** Without those that another computer has just moved to the recycle bin: its canvas is still to come, and the present one shows them. */
async function withoutLeaving(context: FolderContext, folder: ProjectFolder, ids: readonly string[]): Promise<readonly string[]> {
  const { recycledNodes } = context
  if (!folder.histories.isShared) return ids
  const recorded = new Set(await listTrashedEntityIds(folder.scope, 'node'))
  const [own, others] = [ids.filter((id) => recycledNodes.has(id)), ids.filter((id) => recorded.has(id) && !recycledNodes.has(id))]
  const shown = others.length > 0 ? await folder.file?.read() : undefined
  const known = isCanvasDocument(shown) ? listNodeIds(shown) : new Set()
  return [...own, ...others.filter((id) => !known.has(id))]
}

/** The canvas file is written without them, so the next start would know nothing of them but their files. */
function keepAwaitedNodes({ store }: FolderContext, projectId: string, removed: RemovedNodes): void {
  const awaited = Object.fromEntries([...removed].map(([id, before]) => [id, excerptOf(before, id)]))
  if (!isEqual(awaited, store.workspaces.getAwaitedNodes(projectId))) store.workspaces.setAwaitedNodes(projectId, awaited)
}

function readAwaitedNodes({ store, removedNodes }: FolderContext, projectId: string): RemovedNodes {
  const awaited = new Map(Object.entries(store.workspaces.getAwaitedNodes(projectId)).map(([id, before]) => [id, toRecord(before)]))
  const isNews = [...awaited.keys()].some((id) => !removedNodes.get(projectId)?.has(id))
  if (isNews) store.blobReclamation.keepForUndo(collectSyncBlobHashes([...awaited.values()]))
  return awaited
}

/** The node with its connections and groups. */
function excerptOf(document: JsonRecord, id: string): JsonRecord {
  const has = (list: unknown, isOf: (record: JsonRecord) => boolean) => toList(list).filter((record) => isRecord(record) && isOf(record))
  return {
    windows: has(document.windows, (window) => window.id === id),
    connections: has(document.connections, ({ fromWindowId, toWindowId }) => fromWindowId === id || toWindowId === id),
    groups: has(document.groups, ({ windowIds }) => toList(windowIds).includes(id)),
  }
}

/** What the cloud sync or an agent has removed, and any node after a kill, is known only from the canvas file. */
async function readDescribedNodes(context: FolderContext, folder: ProjectFolder, indexed: ReadonlySet<string>): Promise<RemovedNodes> {
  const described = isCanvasEditedOutside(context, folder) ? undefined : await folder.file?.read()
  if (!isCanvasDocument(described)) return new Map()
  const recorded = new Set(await listTrashedEntityIds(folder.scope, 'node'))
  const isDone = (id: string) => recorded.has(id) && (folder.histories.isShared || !indexed.has(id))
  return new Map(listNodes(described).flatMap(({ id }) => (isDone(id) ? [] : [[id, described] as const])))
}

async function recycleNodes(
  context: FolderContext,
  host: RecycleBinHost,
  folder: ProjectFolder,
  document: JsonRecord,
  removed: RemovedNodes,
): Promise<void> {
  const { manifest, directory } = folder
  for (const entry of manifest.assets)
    if (removed.has(entry.windowId) && (await compareWithEntry(directory, entry)) !== 'missing')
      await assertFree(join(directory, entry.relativePath))
  if (!isCanvasEditedOutside(context, folder)) {
    // What was made or changed right before the deletion has no file yet.
    const leaving = [...removed].flatMap(([id, before]) => listNodes(before).filter((node) => node.id === id))
    const all = { ...document, windows: [...listNodes(document), ...leaving] }
    const { assets } = await writeNodeFiles(context, folder, all, ({ node }) => !removed.has(node.id))
    if (!isEqual(assets, manifest.assets)) await writeManifest(context, directory, { ...manifest, assets })
  }
  // The scan that does this writes the project next.
  const quietHost = { ...host, markDirty() {} }
  for (const id of removed.keys()) context.recycledNodes.add(id)
  for (const before of new Set(removed.values())) {
    const ids = [...removed].flatMap(([id, last]) => (last === before ? id : []))
    await moveCanvasNodesToRecycleBin(quietHost, manifest.projectId, before, ids)
  }
}

function listNodeIds(document: JsonRecord): Set<string> {
  return new Set(listNodes(document).map(({ id }) => id))
}
