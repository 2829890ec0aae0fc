import type { CanvasPoint } from '#canvas/canvas-point'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createId } from '#schema/canvas/create-id'
import { createUniqueNodeTitle } from '#schema/canvas/node-titles'
import { isEqual } from '#schema/is-equal'
import { createWorldAssetInstanceName } from '#interface-rules/canvas/world-asset-names'
import { writeCanvasWindowToSystemClipboard } from '../clipboard/write-canvas-window'
import type { CanvasEditor } from '../editor/canvas-editor'
import { selectOnlyWindow } from '../editor/editor-state'
import { DUPLICATE_OFFSET, duplicateCanvasWindow } from './duplication/duplicate-canvas-window'

export interface NodeCopying {
  /** False when there is no such node. */
  copyWindow: (windowId: string) => boolean
  /** Copies a single selected node, and neither a group nor several nodes. */
  copySelectedWindow: () => boolean
  /**
   * Pastes the copied node as it is now. False when the clipboard holds something else by now, or the node is gone, so that
   * the clipboard's other contents have their turn; true also when the change was refused, which the user is told about.
   */
  pasteCopiedWindow: (position: CanvasPoint | undefined, clipboardToken: string | undefined) => boolean
}

export function createNodeCopying(editor: CanvasEditor): NodeCopying {
  const { get, set, documentRef } = editor
  let copied: { windowId: string; token: string } | undefined
  /** The last paste at a point of the user's; the next one at the same point lies a little further. */
  let lastPaste: { point: CanvasPoint; count: number } | undefined

  function copyWindow(windowId: string): boolean {
    const window = documentRef.current.windows.find(({ id }) => id === windowId)
    if (!window) return false
    copied = { windowId, token: createId('canvas_clipboard') }
    lastPaste = undefined
    void writeCanvasWindowToSystemClipboard(window, copied.token)
    return true
  }

  return {
    copyWindow,
    copySelectedWindow() {
      const { selectedWindowId } = get()
      return selectedWindowId !== null && copyWindow(selectedWindowId)
    },
    pasteCopiedWindow(point, clipboardToken) {
      if (!copied || copied.token !== clipboardToken) return false
      const isSamePoint = point && lastPaste && point.x === lastPaste.point.x && point.y === lastPaste.point.y
      const { windows } = documentRef.current
      const placeAt = (step: number) => point && { x: point.x + step * DUPLICATE_OFFSET, y: point.y + step * DUPLICATE_OFFSET }
      let count = isSamePoint ? lastPaste!.count + 1 : 0
      // What was pasted there before this node was copied would be hidden.
      while (windows.some(({ x, y }) => isEqual({ x, y }, placeAt(count)))) count += 1
      const duplication = duplicateCanvasWindow({
        document: documentRef.current,
        sourceWindowId: copied.windowId,
        createId,
        createTitle: ({ type, title }, data) =>
          type === 'world-asset' ? createWorldAssetInstanceName(data, windows) : createUniqueNodeTitle(title, type, windows),
        position: placeAt(count),
      })
      if (!duplication) return false
      if (!editor.saveDocument(duplication.document, recordedCanvasHistoryCommit('node.paste'))) return true
      set({ ...selectOnlyWindow(duplication.duplicatedWindow.id), editingTextWindowId: null })
      if (point) lastPaste = { point, count }
      return true
    },
  }
}
