import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { ignoredCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { getTopZIndex } from '../node-actions/new-node'
import type { CanvasEditor } from '../editor/canvas-editor'

/** Whichever way a group comes to be selected, its nodes then lie above all others, also once it no longer is. */
export function raiseSelectedGroup({ store, documentRef, saveDocument }: CanvasEditor): () => void {
  return store.subscribe(({ selectedGroupId }, before) => {
    if (!selectedGroupId || selectedGroupId === before.selectedGroupId) return
    const next = raiseGroup(documentRef.current, selectedGroupId)
    if (next !== documentRef.current) saveDocument(next, ignoredCanvasHistoryCommit('selection.group-bring-to-front'))
  })
}

/** The nodes keep their order among each other. The same document when they are on top already. */
export function raiseGroup(document: CanvasDocument, groupId: string): CanvasDocument {
  const memberIds = new Set(document.groups.find(({ id }) => id === groupId)?.windowIds)
  const members = document.windows.filter(({ id }) => memberIds.has(id)).toSorted((first, second) => first.zIndex - second.zIndex)
  const top = getTopZIndex(document.windows.filter(({ id }) => !memberIds.has(id)))
  if (members.every(({ zIndex }) => zIndex > top)) return document
  const zIndexes = new Map(members.map(({ id }, index) => [id, top + 1 + index]))
  const windows = document.windows.map((window) => {
    const zIndex = zIndexes.get(window.id)
    return zIndex === undefined ? window : { ...window, zIndex }
  })
  return { ...document, windows }
}
