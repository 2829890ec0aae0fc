import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import type { CanvasEditor } from '../editor/canvas-editor'

/** What the screen shows, also in the middle of a gesture. The document learns of it only when the gesture has ended. */
export function getDisplayedViewport({ canvasNavigationRef, documentRef }: CanvasEditor): CanvasViewport {
  return canvasNavigationRef.current?.getDisplayedViewport() ?? documentRef.current.viewport
}

/** What lies under a point of the window. */
export function toDisplayedWorld(editor: CanvasEditor, screenX: number, screenY: number): CanvasPoint {
  const point = editor.screenToCanvasPoint(screenX, screenY)
  const { x, y, zoom } = getDisplayedViewport(editor)
  return { x: (point.x - x) / zoom, y: (point.y - y) / zoom }
}
