import { isStoryboardOf, listNodes } from '#schema/canvas/replaced-work/index'
import { type JsonRecord, toRecord, toText } from '#schema/record-reading'
import { findLiveEntity, type RecycleBinHost } from './recycle-bin-host'
import { type CanvasNodeTrashSnapshot, isCanvasNodeTrashSnapshot, readReplacedWork, type TrashEntry } from './trash-item-format'

/** Where something belongs that was taken out of a node, if that has left the canvas since then: in the node, and a clip in its own storyboard. */
export function listDeletedHomes({ store }: RecycleBinHost, entry: TrashEntry, all: readonly TrashEntry[]): TrashEntry[] {
  const work = readReplacedWork(entry)
  const { parentId, deletedAt } = entry.manifest
  if (!work || !parentId || !findLiveEntity(store, 'project', parentId)) return []
  const nodeId = work.node.id
  const isOwn = (node: JsonRecord = {}) => !work.shotIds || isStoryboardOf(work, { type: toText(node.type), data: toRecord(node.data) })
  const findLatest = (isHome: (snapshot: CanvasNodeTrashSnapshot) => boolean) =>
    all
      .filter(({ manifest }) => manifest.parentId === parentId && manifest.deletedAt >= deletedAt)
      .filter(({ manifest: { snapshot } }) => isCanvasNodeTrashSnapshot(snapshot) && isHome(snapshot))
      .toSorted((one, other) => other.manifest.deletedAt.localeCompare(one.manifest.deletedAt))[0]

  const node = findLatest(({ window, replaced }) => !replaced && window.id === nodeId)
  const storyboard = findLatest(({ window, replaced }) => replaced?.windowId === nodeId && !replaced.shotIds && isOwn(window))
  if (!node && !storyboard) return []
  const present = listNodes(store.canvas.peekCanvasDocument(parentId) ?? {}).find(({ id }) => id === nodeId)
  const missing = !present && node ? [node] : []
  if (isOwn(present ?? (node?.manifest.snapshot as CanvasNodeTrashSnapshot | undefined)?.window)) return missing
  return storyboard ? [...missing, storyboard] : []
}
