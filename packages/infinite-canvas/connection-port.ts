import type { CanvasPoint } from './canvas-point'

export type PortSide = 'left' | 'right'

const MOST_TRAVEL = 80
/** Keeps the port's circle within the node's height. */
const PORT_RADIUS = 44
const MOST_LEAN = 44

/**
 * Where the port stands while the pointer moves over a node: near its height, and leaning towards a pointer beside the node.
 * `pointer` and `size` are in node units, from the node's top-left corner; `y` is the port's height, `x` its offset from the edge.
 */
export function placeConnectionPort(
  pointer: CanvasPoint,
  { width, height }: { width: number; height: number },
): CanvasPoint & { side: PortSide } {
  const centre = height / 2
  const travel = Math.min(MOST_TRAVEL, Math.max(0, centre - PORT_RADIUS), 0.24 * height)
  const y = Math.min(centre + travel, Math.max(centre - travel, pointer.y))
  if (pointer.x < width / 2) return { side: 'left', x: Math.min(0, Math.max(-MOST_LEAN, 0.45 * pointer.x)), y }
  return { side: 'right', x: Math.min(MOST_LEAN, Math.max(0, 0.45 * (pointer.x - width))), y }
}
