/*
 * Turns pointer gestures on nodes into document changes with fitting undo steps. A gesture's start
 * records which node is held and creates a transaction id; moves and resizes of that node then
 * carry this id into the history until the gesture ends. A move is first limited to the node's
 * group and, with snapping on, aligned to its neighbours and limited again. The transaction id is
 * private to each set of actions, while the active gesture and the guides live in the editor's
 * state.
 */
import type { CanvasPoint } from '#canvas/canvas-point'
import { resolveCanvasBoundsSnap } from '#canvas/resolve-canvas-bounds-snap'
import type { WindowGestureKind } from '#canvas/window-gesture'
import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createId } from '#schema/canvas/create-id'
import { clampWindowPositionToGroup } from '#schema/canvas/layout/group-frames'
import type { CanvasEditor } from '../editor/canvas-editor'

/** Moves and resizes nodes. What happens between a gesture's start and end is one undo step. */
export interface CanvasGestureActions {
  handleWindowGestureStart: (windowId: string, kind: WindowGestureKind) => void
  /** Ends nothing when another gesture has begun since. */
  handleWindowGestureEnd: (windowId: string, kind: WindowGestureKind) => void
  /** Nodes of a group stay inside it, unless the group itself is moved. */
  moveWindow: (windowId: string, position: CanvasPoint) => void
  /**
   * Without a position the node keeps its x and y.
   */
  resizeWindow: (windowId: string, size: CanvasSize, position?: CanvasPoint) => void
  toggleSnapToGrid: () => void
}

/** Nodes snap over this many screen pixels. */
export const snapThresholdScreen = 8
/** How far a guide reaches beyond what it aligns, in screen pixels. */
export const snapGuidePaddingScreen = 420

export function createCanvasGestureActions(editor: CanvasEditor): CanvasGestureActions {
  const { get, set, documentRef } = editor
  // It isn't reset when a gesture ends. What keeps it out of later changes is the look at
  // activeWindowGesture in change().
  let transactionId: string | undefined

  // Only the node being held gets the transaction id. Another node that changes during the gesture
  // has just its merge key, which names the node and the kind of change, so moving and resizing
  // never share a key.
  function change(window: CanvasWindow, kind: 'move' | 'resize', patch: Partial<CanvasWindow>) {
    const isOwnGesture = get().activeWindowGesture?.windowId === window.id
    const commit = recordedCanvasHistoryCommit(`node.${kind}`, {
      mergeKey: `node:${window.id}:${kind}`,
      ...(isOwnGesture && transactionId && { transactionId }),
    })
    editor.updateWindow(window.id, (current) => ({ ...current, ...patch }), commit)
  }

  return {
    handleWindowGestureStart(windowId, kind) {
      // A new id for each start keeps two drags of the same node apart, although their merge key
      // is the same.
      transactionId = createId('history')
      set({ activeWindowGesture: { windowId, kind } })
    },
    handleWindowGestureEnd(windowId, kind) {
      const gesture = get().activeWindowGesture
      // The guides go in any case, but the gesture is cleared only if both node and kind match. If
      // a resize of "b" has begun before the drag of "a" reports its end, the resize stays active.
      set({ snapGuides: [], ...(gesture?.windowId === windowId && gesture.kind === kind && { activeWindowGesture: null }) })
    },

    moveWindow(windowId, position) {
      const { windows, groups, viewport } = documentRef.current
      const window = windows.find(({ id }) => id === windowId)
      if (!window) return
      const { draggingGroupId, snapToGridEnabled } = get()
      const group = groups.find(({ windowIds }) => windowIds.includes(windowId))
      // A node without a group, or whose group is being dragged, may go anywhere.
      const clamp = (point: CanvasPoint) =>
        group && group.id !== draggingGroupId ? clampWindowPositionToGroup(window, point, group) : point
      if (!snapToGridEnabled) {
        change(window, 'move', clamp(position))
        return
      }
      // Dividing by the zoom turns screen pixels into canvas units: at zoom 2 the threshold of 8
      // becomes 4. The lower limit rules out a division by zero and caps the threshold at 160.
      const zoom = Math.max(0.05, viewport.zoom)
      // A member aligns only with the other members and its own group's frame. A node outside any
      // group aligns with all other nodes and all groups.
      const neighbours = windows.filter(({ id }) => id !== windowId && (!group || group.windowIds.includes(id)))
      const snapped = resolveCanvasBoundsSnap(window, clamp(position), [...neighbours, ...(group ? [group] : groups)], {
        threshold: snapThresholdScreen / zoom,
        guidePadding: snapGuidePaddingScreen / zoom,
      })
      set({ snapGuides: snapped.guides })
      // Snapping can carry the node past the edge of its group, hence the second clamp.
      change(window, 'move', clamp(snapped.position))
    },
    resizeWindow(windowId, { width, height }, position) {
      const window = documentRef.current.windows.find(({ id }) => id === windowId)
      if (window) change(window, 'resize', { width, height, ...(position && { x: position.x, y: position.y }) })
    },
    // Guides from the last move would otherwise stay on screen until the next one.
    toggleSnapToGrid: () => set(({ snapToGridEnabled }) => ({ snapToGridEnabled: !snapToGridEnabled, snapGuides: [] })),
  }
}
