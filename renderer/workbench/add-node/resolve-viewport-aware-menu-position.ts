import { clamp } from '#schema/record-reading'

const EDGE_MARGIN = 8

interface Size {
  width: number
  height: number
}

/** Where a menu opens that belongs to a point: to its lower right, or on the other side where the window ends. In pixels. */
export function resolveViewportAwareMenuPosition(
  anchor: { x: number; y: number },
  menu: Size,
  window: Size,
): { left: number; top: number } {
  return { left: place(anchor.x, menu.width, window.width), top: place(anchor.y, menu.height, window.height) }
}

function place(anchor: number, length: number, available: number): number {
  const fits = anchor + length + EDGE_MARGIN <= available
  return clamp(fits ? anchor : anchor - length, EDGE_MARGIN, Math.max(EDGE_MARGIN, available - length - EDGE_MARGIN))
}
