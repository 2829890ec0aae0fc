import type { CanvasViewport } from '#schema/canvas/canvas-document'

/** What the world layer shows at this moment, also in the middle of an animated move. */
export function readDisplayedCanvasViewport(world: Element): CanvasViewport | undefined {
  const { transform } = getComputedStyle(world)
  if (!transform || transform === 'none') return undefined
  const { a: zoom, e: x, f: y } = new DOMMatrixReadOnly(transform)
  return Number.isFinite(x) && Number.isFinite(y) && zoom > 0 ? { x, y, zoom } : undefined
}
