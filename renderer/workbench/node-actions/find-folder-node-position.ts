import { type CanvasSize, getBoundsForItems } from '#schema/canvas/canvas-bounds'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { rectsIntersect } from '#interface-rules/layout/canvas-selection'
import type { CanvasPoint } from '#canvas/canvas-point'

/** Between nodes, in world units. */
const GAP = 48
const COLUMNS = 4
const MOST_TRIES = 256
const LEAST_ZOOM = 0.1

/** A free place near the middle of the canvas, for nodes that are made while the canvas isn't on the screen. */
export function findFolderNodePosition(
  { windows, viewport }: Pick<CanvasDocument, 'windows' | 'viewport'>,
  { defaultSize: size }: { defaultSize: CanvasSize },
  viewportSize: CanvasSize,
): CanvasPoint {
  const zoom = Math.max(LEAST_ZOOM, viewport.zoom)
  const centre = { x: (viewportSize.width / 2 - viewport.x) / zoom, y: (viewportSize.height / 2 - viewport.y) / zoom }
  const first = { x: centre.x - size.width / 2, y: centre.y - size.height / 2 }
  for (let slot = 0; slot <= Math.min(windows.length, MOST_TRIES); slot += 1) {
    const x = first.x + (slot % COLUMNS) * (size.width + GAP)
    const y = first.y + Math.floor(slot / COLUMNS) * (size.height + GAP)
    const withGap = { x: x - GAP, y: y - GAP, width: size.width + 2 * GAP, height: size.height + 2 * GAP }
    if (!windows.some((window) => rectsIntersect(window, withGap))) return { x, y }
  }
  const bounds = getBoundsForItems(windows)
  const rightEdge = bounds ? bounds.x + bounds.width : centre.x
  return { x: Math.max(centre.x, rightEdge) + GAP, y: first.y }
}
