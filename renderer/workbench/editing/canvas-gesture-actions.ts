import type { CanvasPoint } from '#canvas/canvas-point'
import type { WindowGestureKind } from '#canvas/window-gesture'
import type { CanvasSize } from '#schema/canvas/canvas-bounds'

/** Moves and resizes nodes. What happens between a gesture's start and end is one undo step. */
export interface CanvasGestureActions {
  handleWindowGestureStart: (windowId: string, kind: WindowGestureKind) => void
  handleWindowGestureEnd: (windowId: string, kind: WindowGestureKind) => void
  moveWindow: (windowId: string, position: CanvasPoint) => void
  resizeWindow: (windowId: string, size: CanvasSize, position?: CanvasPoint) => void
  toggleSnapToGrid: () => void
}
