import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'

/** Whether any of a node is on a screen of that many pixels. */
export function isCanvasWindowVisibleInViewport(
  window: CanvasBox,
  { x, y, zoom }: CanvasViewport,
  viewportWidth: number,
  viewportHeight: number,
): boolean {
  return (
    x + (window.x + window.width) * zoom > 0 &&
    y + (window.y + window.height) * zoom > 0 &&
    x + window.x * zoom < viewportWidth &&
    y + window.y * zoom < viewportHeight
  )
}
