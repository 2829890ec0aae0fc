import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import { isStoryboardOf } from '#schema/canvas/replaced-work/index'
import { findLiveEntity, type RecycleBinHost } from './recycle-bin-host'
import { isCanvasNodeTrashSnapshot, readReplacedWork, type TrashEntry } from './trash-item-format'

/** The storyboard that a deleted clip belongs to, where it has left its node since then. The clip comes back into it. */
export function findDeletedStoryboard({ store }: RecycleBinHost, entry: TrashEntry, all: readonly TrashEntry[]): TrashEntry | undefined {
  const clip = readReplacedWork(entry)
  const { parentId, deletedAt } = entry.manifest
  if (!clip?.shotIds || !parentId) return undefined
  const storyboards = all.filter(({ manifest: { snapshot, ...other } }) => {
    if (!isCanvasNodeTrashSnapshot(snapshot) || other.parentId !== parentId || other.deletedAt < deletedAt) return false
    const { window, replaced } = snapshot
    const isOfNode = replaced ? replaced.windowId === clip.node.id && !replaced.shotIds : window.id === clip.node.id
    return isOfNode && isStoryboardOf(clip, window as CanvasWindow)
  })
  const [latest] = storyboards.toSorted((one, other) => other.manifest.deletedAt.localeCompare(one.manifest.deletedAt))
  if (!latest || !findLiveEntity(store, 'project', parentId)) return undefined
  const present = readCanvasDocument(store.canvas.peekCanvasDocument(parentId), 'solo')?.windows.find(({ id }) => id === clip.node.id)
  return present && isStoryboardOf(clip, present) ? undefined : latest
}
