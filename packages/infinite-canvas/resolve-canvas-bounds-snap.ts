import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import type { CanvasPoint } from './canvas-point'

export type CanvasAxis = 'x' | 'y'

/** A line across the canvas: vertical at x = `position` for the axis "x", horizontal at y = `position` for the axis "y". */
export interface SnapGuide {
  axis: CanvasAxis
  position: number
  start: number
  end: number
}

export interface SnapResult {
  position: CanvasPoint
  /** The vertical one first. */
  guides: SnapGuide[]
}

export interface SnapAlignment {
  delta: number
  guide: SnapGuide
}

/** Pulls a moving box onto the nearest alignment with another one, on each axis by itself. All measures are world units. */
export function resolveCanvasBoundsSnap(
  moving: CanvasBox,
  proposed: CanvasPoint,
  candidates: readonly CanvasBox[],
  options: { threshold: number; guidePadding: number },
): SnapResult {
  const threshold = Math.max(0, options.threshold)
  const padding = Math.max(0, options.guidePadding)
  const bounds = { ...proposed, width: moving.width, height: moving.height }
  const vertical = findClosestSnapCandidate('x', bounds, candidates, threshold, padding)
  const horizontal = findClosestSnapCandidate('y', bounds, candidates, threshold, padding)
  return {
    position: { x: proposed.x + (vertical?.delta ?? 0), y: proposed.y + (horizontal?.delta ?? 0) },
    guides: [vertical, horizontal].flatMap((found) => (found ? [found.guide] : [])),
  }
}

/** The first of the closest alignments within the threshold. */
function findClosestSnapCandidate(
  axis: CanvasAxis,
  moving: CanvasBox,
  candidates: readonly CanvasBox[],
  threshold: number,
  guidePadding: number,
): SnapAlignment | undefined {
  const own = anchorsOn(axis, moving)
  let closest: { delta: number; position: number; candidate: CanvasBox } | undefined
  for (const candidate of candidates) {
    const others = anchorsOn(axis, candidate)
    for (const from of own) {
      for (const position of others) {
        const delta = position - from
        const distance = Math.abs(delta)
        if (distance <= threshold && (!closest || distance < Math.abs(closest.delta))) closest = { delta, position, candidate }
      }
    }
  }
  if (!closest) return undefined
  const snapped = { ...moving, [axis]: moving[axis] + closest.delta }
  return { delta: closest.delta, guide: createGuide(axis, closest.position, snapped, closest.candidate, guidePadding) }
}

/** Spans both boxes and reaches beyond them by the padding. */
function createGuide(axis: CanvasAxis, position: number, moving: CanvasBox, candidate: CanvasBox, padding: number): SnapGuide {
  const [along, size] = axis === 'x' ? (['y', 'height'] as const) : (['x', 'width'] as const)
  return {
    axis,
    position,
    start: Math.min(moving[along], candidate[along]) - padding,
    end: Math.max(moving[along] + moving[size], candidate[along] + candidate[size]) + padding,
  }
}

/** Edges before centres: an edge wins when both are equally close. */
function anchorsOn(axis: CanvasAxis, box: CanvasBox): readonly [number, number, number] {
  const start = box[axis]
  const size = axis === 'x' ? box.width : box.height
  return [start, start + size, start + size / 2]
}
