import { join } from 'node:path'
import type { ReplacedWorkKeeping } from '#bridge/local-store/projects'
import { createId } from '#schema/canvas/create-id'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import { type OwnReplacedWork, returnOwnWork, takeDisplacedWork } from '#schema/canvas/replaced-work/index'
import { isGeneratedScript } from '#schema/production/generated-script'
import { toRecord } from '#schema/record-reading'
import { atomicWriteJson } from '../formats'
import { createNodeItem, moveCanvasNodesToRecycleBin } from './node-deletion'
import { requireNodeHome, returnNodeFiles } from './node-restore'
import { provideEntityDirectory, type RecycleBinHost, requireEntityPlace } from './recycle-bin-host'
import {
  type CanvasNodeTrashSnapshot,
  isCanvasNodeTrashSnapshot,
  itemManifestName,
  readReplacedWork,
  type TrashEntry,
} from './trash-item-format'
import { resolveRecycleBinItems } from './trash-listing'
import { cleanupRestoredTrashItem } from './trash-moves'

/** Makes an item of what a step of the user's has taken out of a node that stays. */
export async function keepReplacedWork(host: RecycleBinHost, { projectId, name, work }: ReplacedWorkKeeping): Promise<TrashEntry> {
  const place = requireEntityPlace(host, 'project', projectId)
  const directory = await provideEntityDirectory(host, place.scope, 'project', projectId)
  const { node, shotIds } = work
  // The node itself may be deleted, and restored, independently of this.
  const window = { ...node, id: createId('window') }
  const replaced = { windowId: node.id, ...(shotIds && { shotIds }) }
  const snapshot: CanvasNodeTrashSnapshot = { type: 'canvas-node', projectId, window, connections: [], groups: [], files: [], replaced }
  return createNodeItem(host, place, directory, window.id, snapshot, name)
}

/** Puts the work back into its node. What is there by now takes its place in the recycle bin. Nothing for an item of another kind, or once the node is gone. */
export async function returnReplacedWork(host: RecycleBinHost, entry: TrashEntry): Promise<string | undefined> {
  const work = readReplacedWork(entry)
  if (!work) return undefined
  await tellOtherClips(host, work)
  const { canvas } = host.store
  const { projectId } = (await requireNodeHome(host, entry)).snapshot
  const stored = canvas.getCanvasDocumentSnapshot(projectId)
  const document = readCanvasDocument(stored?.document, 'solo')
  const restored = document && returnOwnWork(document, work)
  if (!stored || !restored) return undefined
  const name = entry.manifest.displayName
  const node = document.windows.find(({ id }) => id === work.node.id)
  const displaced = node && restored !== document ? takeDisplacedWork(node, work) : undefined
  const keeping = displaced && { projectId, name: renameItem(name, work.node, displaced.node), work: displaced }
  const kept = keeping && (await keepReplacedWork(host, keeping))
  const present = new Set(restored.windows.map(({ id }) => id))
  const leaving = document.windows.flatMap(({ id }) => (present.has(id) ? [] : id))
  const moved = leaving.length > 0 ? await moveCanvasNodesToRecycleBin(host, projectId, stored.document, leaving) : []
  if (!canvas.saveCanvasDocumentIfRevision(projectId, restored, stored.revision).saved) {
    if (kept) await cleanupRestoredTrashItem(kept)
    for (const item of moved) await returnNodeFiles(host, item)
    throw new Error('Project changed during recovery. Its files were kept in the recycle bin; retry recovery.')
  }
  host.markDirty('project', projectId)
  await cleanupRestoredTrashItem(entry)
  return name
}

/** An item is called after the title that its node had then, such as that of another story. */
const renameItem = (name: string, { title }: { title: string }, other: { title: string }) =>
  title === '' ? name : name.replace(title, () => other.title)

/** The nodes of a storyboard's characters, scenes and props, which were deleted when another took its place. */
export function listAssetNodes(entry: TrashEntry, all: readonly TrashEntry[]): TrashEntry[] {
  const { node, shotIds } = readReplacedWork(entry) ?? {}
  const script = node?.data.script
  if (shotIds || !isGeneratedScript(script)) return []
  const nodeIds = [...script.characters, ...script.scenes, ...script.props].map(({ worldAssetWindowId }) => worldAssetWindowId)
  const { deletedAt } = entry.manifest
  return all.filter(({ manifest }) => nodeIds.includes(manifest.entityId) && manifest.deletedAt >= deletedAt)
}

/** Those that were deleted later know nothing of the clip that comes back, which may stand right before them. */
async function tellOtherClips(host: RecycleBinHost, { node, shotIds = [] }: OwnReplacedWork): Promise<void> {
  if (shotIds.length === 0) return
  for (const { manifest, itemPath } of await resolveRecycleBinItems(host, ['node'])) {
    const { snapshot } = manifest
    const replaced = isCanvasNodeTrashSnapshot(snapshot) ? snapshot.replaced : undefined
    if (replaced?.windowId !== node.id || !replaced.shotIds) continue
    const known = shotIds.reduce(
      (ids, id, at) => (ids.includes(id) ? ids : ids.toSpliced(ids.indexOf(shotIds[at - 1] ?? '') + 1, 0, id)),
      replaced.shotIds,
    )
    if (known === replaced.shotIds) continue
    const told = { ...manifest, snapshot: { ...toRecord(snapshot), replaced: { ...replaced, shotIds: known } } }
    await atomicWriteJson(join(itemPath, itemManifestName), told)
  }
}
