import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import type { CanvasPoint } from './canvas-point'

/** How far the curve runs straight out of a node before it turns, in world units and as shares of the way. */
const FORWARD_DISTANCE_TENSION = 0.46
const FORWARD_VERTICAL_TENSION = 0.16
const FORWARD_VERTICAL_BOOST_MAX = 140
const FORWARD_CURVATURE_MIN = 46
const FORWARD_CURVATURE_MAX = 520
const BACKWARD_DISTANCE_TENSION = 0.5
export const BACKWARD_CURVATURE_MIN = 140

export interface ConnectionGeometry {
  path: string
  start: CanvasPoint
  end: CanvasPoint
  minX: number
  maxX: number
  minY: number
  maxY: number
  midPoint: CanvasPoint
}

/** The middle of the node's right edge. */
export const sourceAnchorOf = ({ x, y, width, height }: CanvasBox): CanvasPoint => ({ x: x + width, y: y + height / 2 })
/** The middle of the node's left edge. */
export const targetAnchorOf = ({ x, y, height }: CanvasBox): CanvasPoint => ({ x, y: y + height / 2 })

/** The curve leaves the start to the right and enters the end from the left, also when the end lies behind the start. */
export function getConnectionGeometry(start: CanvasPoint, end: CanvasPoint): ConnectionGeometry {
  const reach = curvatureBetween(start, end)
  const [out, back] = [start.x + reach, end.x - reach]
  return {
    path: `M${start.x} ${start.y}C${out} ${start.y} ${back} ${end.y} ${end.x} ${end.y}`,
    start,
    end,
    minX: Math.min(start.x, end.x, out, back),
    maxX: Math.max(start.x, end.x, out, back),
    minY: Math.min(start.y, end.y),
    maxY: Math.max(start.y, end.y),
    midPoint: getCubicPoint(start, { x: out, y: start.y }, { x: back, y: end.y }, end, 0.5),
  }
}

function getCubicPoint(first: CanvasPoint, second: CanvasPoint, third: CanvasPoint, last: CanvasPoint, t: number): CanvasPoint {
  const rest = 1 - t
  const along = (axis: 'x' | 'y') =>
    rest ** 3 * first[axis] + 3 * rest ** 2 * t * second[axis] + 3 * rest * t ** 2 * third[axis] + t ** 3 * last[axis]
  return { x: along('x'), y: along('y') }
}

function curvatureBetween(start: CanvasPoint, end: CanvasPoint): number {
  const distance = end.x - start.x
  if (distance < 0) return Math.max(-distance * BACKWARD_DISTANCE_TENSION, BACKWARD_CURVATURE_MIN)
  const boost = Math.min(Math.abs(end.y - start.y) * FORWARD_VERTICAL_TENSION, FORWARD_VERTICAL_BOOST_MAX)
  return Math.min(FORWARD_CURVATURE_MAX, Math.max(FORWARD_CURVATURE_MIN, distance * FORWARD_DISTANCE_TENSION + boost))
}
