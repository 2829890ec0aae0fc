/*
 * Moves a group or a loose selection with the pointer, from press to release. An accepted press
 * records the pointer, the bounds and each item's place in `drag`; pointer moves work out new
 * places from that record and save the document; the end clears it. Without an accepted press,
 * moves and ends do nothing. What the frames show of the drag, its flags and snap guides, lives in
 * the editor state.
 */
import type { PointerEvent } from 'react'
import type { CanvasPoint } from '#canvas/canvas-point'
import { isCanvasPointerPanGestureActivated } from '#canvas/gesture-tuning'
import { isInteractiveControl } from '#canvas/is-interactive-control'
import { resolveCanvasBoundsSnap } from '#canvas/resolve-canvas-bounds-snap'
import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import type { CanvasGroup, CanvasWindow } from '#schema/canvas/canvas-document'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createId } from '#schema/canvas/create-id'
import type { CanvasEditor } from '../editor/canvas-editor'
import { getLooseSelectionBounds } from '../editor/editor-selectors'
import { isConnecting } from '../editor/editor-state'
import { snapGuidePaddingScreen, snapThresholdScreen } from '../editing/canvas-gesture-actions'
import { hasSeveralItems, placeItems, readSelectedCollection } from './canvas-collection'

/** Moves a group or a loose selection as a whole. */
export interface CollectionDrag {
  startGroupDrag: (groupId: string, event: PointerEvent) => void
  startLooseSelectionDrag: (event: PointerEvent) => void
  /** A press on the card of one of several selected nodes takes hold of all. Released where it began, it selects that one. */
  pressSelectedWindow: (windowId: string, event: PointerEvent) => void
  /** The pointer is there now, in the window's pixels. Does nothing while nothing is dragged. */
  dragCollection: (pointer: CanvasPoint) => void
  endCollectionDrag: () => void
}

interface Drag {
  kind: 'group.move' | 'selection.move'
  /**
   * One id for the whole drag, sent with each saved step, so that the history can tell that they
   * belong together.
   */
  transactionId: string
  pointer: CanvasPoint
  /** What snaps. */
  bounds: CanvasBox
  /** Where the nodes and groups were, by their ids. Steps are counted from there, so that none of them adds up. */
  places: ReadonlyMap<string, CanvasPoint>
  /** The node that was pressed, until the pointer has moved. */
  pressedWindowId?: string | undefined
}

export function createCollectionDrag(editor: CanvasEditor): CollectionDrag {
  const { get, set, documentRef } = editor
  let drag: Drag | undefined

  function start(
    event: PointerEvent,
    kind: Drag['kind'],
    { x, y, width, height }: CanvasBox,
    items: readonly (CanvasWindow | CanvasGroup)[],
  ) {
    event.preventDefault()
    event.stopPropagation()
    drag = {
      kind,
      transactionId: createId('history'),
      pointer: { x: event.clientX, y: event.clientY },
      bounds: { x, y, width, height },
      places: new Map(items.map((item) => [item.id, { x: item.x, y: item.y }])),
    }
    set({ snapGuides: [] })
  }

  function endCollectionDrag() {
    if (!drag) return
    const { pressedWindowId } = drag
    drag = undefined
    set({ draggingGroupId: null, looseSelectionDragging: false, snapGuides: [] })
    // Still set only if the pointer never moved far enough, and then the press counts as a click.
    if (!pressedWindowId) return
    editor.selectWindow(pressedWindowId)
    editor.bringToFront(pressedWindowId)
  }

  /** Where the dragged box comes to lie. */
  function snap({ bounds, places }: Drag, position: CanvasPoint, zoom: number): CanvasPoint {
    if (!get().snapToGridEnabled) return position
    const { windows, groups } = documentRef.current
    // The dragged items are left out, or the box would snap to its own parts.
    const standing = [...windows, ...groups].filter(({ id }) => !places.has(id))
    // Both distances are screen pixels. Dividing by the zoom keeps them the same on the screen, so
    // at zoom 0.5 they double in canvas units.
    const snapped = resolveCanvasBoundsSnap(bounds, position, standing, {
      threshold: snapThresholdScreen / zoom,
      guidePadding: snapGuidePaddingScreen / zoom,
    })
    set({ snapGuides: snapped.guides })
    return snapped.position
  }

  function startLooseSelectionDrag(event: PointerEvent) {
    const collection = readSelectedCollection(get())
    const bounds = getLooseSelectionBounds(get())
    if (event.button !== 0 || isConnecting(get()) || !bounds || !hasSeveralItems(collection)) return
    start(event, 'selection.move', bounds, [...collection.groups, ...collection.windows])
    set({ looseSelectionDragging: true })
  }

  return {
    startGroupDrag(groupId, event) {
      const { groups, windows } = documentRef.current
      const group = groups.find(({ id }) => id === groupId)
      if (event.button !== 0 || isConnecting(get()) || !group) return
      editor.selectGroup(groupId)
      // The nodes are listed beside the frame, so that each gets a place of its own and shifts by
      // the same step.
      start(event, 'group.move', group, [group, ...windows.filter(({ id }) => group.windowIds.includes(id))])
      set({ draggingGroupId: groupId })
    },
    startLooseSelectionDrag,
    pressSelectedWindow(windowId, event) {
      const isOnCard = event.target instanceof Element && event.target.closest('[data-window-content]') !== null
      if (!isOnCard || isInteractiveControl(event.target) || !get().selectedWindowIds.includes(windowId)) return
      startLooseSelectionDrag(event)
      // The start may have been refused, and then there is no drag to mark.
      if (drag) drag.pressedWindowId = windowId
    },

    dragCollection({ x, y }) {
      if (!drag) return
      const { kind, transactionId, pointer, bounds, places, pressedWindowId } = drag
      // Small movements on a pressed card are ignored, so that a shaky click does not shift the
      // selection.
      if (pressedWindowId && !isCanvasPointerPanGestureActivated({ x: x - pointer.x, y: y - pointer.y })) return
      // Once past the threshold the drag stays a drag, even if the pointer returns to where it
      // began.
      drag.pressedWindowId = undefined
      const zoom = Math.max(0.05, documentRef.current.viewport.zoom)
      // Pointer steps are screen pixels: 100 to the right at zoom 0.5 are 200 canvas units, so
      // bounds that began at x 40 are wanted at 240.
      const wanted = { x: bounds.x + (x - pointer.x) / zoom, y: bounds.y + (y - pointer.y) / zoom }
      const position = snap(drag, wanted, zoom)
      // Every item gets the step of the snapped box. If 240 snaps to 250, the step is 210, and a
      // node that began at x 60 goes to 270.
      const moved = [...places].map(([id, place]): [string, CanvasPoint] => [
        id,
        { x: place.x + position.x - bounds.x, y: place.y + position.y - bounds.y },
      ])
      const next = placeItems(documentRef.current, new Map(moved))
      // A refused save ends the drag. The pressed node is forgotten by now, so this does not
      // select it.
      if (!editor.saveDocument(next, recordedCanvasHistoryCommit(kind, { transactionId }))) endCollectionDrag()
    },
    endCollectionDrag,
  }
}
