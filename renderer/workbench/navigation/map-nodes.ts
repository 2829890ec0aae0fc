import type { CanvasWindow } from '#schema/canvas/canvas-document'
import type { EditorState } from '../editor/editor-state'

/** The map of more nodes than these takes longer to draw than a frame lasts. */
const MOST_DRAWN_WHILE_MOVING = 300

/** Selects the nodes that the minimap draws. It needs no others when a word was written, and many may wait until what is dragged has arrived. */
export function createMapNodesSelector() {
  let drawn: readonly CanvasWindow[] = []
  return ({ document: { windows }, activeWindowGesture, draggingGroupId, looseSelectionDragging }: EditorState) => {
    const isMoving = Boolean(activeWindowGesture || draggingGroupId || looseSelectionDragging)
    const canWait = isMoving && windows.length > MOST_DRAWN_WHILE_MOVING && windows.length === drawn.length
    if (!canWait && !isDrawnAlike(drawn, windows)) drawn = windows
    return drawn
  }
}

function isDrawnAlike(drawn: readonly CanvasWindow[], windows: readonly CanvasWindow[]): boolean {
  if (drawn === windows) return true
  return drawn.length === windows.length && windows.every((window, index) => isAlike(window, drawn[index]!))
}

function isAlike(window: CanvasWindow, drawn: CanvasWindow): boolean {
  if (window === drawn) return true
  const { id, type, x, y, width, height } = drawn
  return window.id === id && window.type === type && window.x === x && window.y === y && window.width === width && window.height === height
}
