import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { type LayoutItem, moveItems } from './layout-block'

const STEP = 96
const MAX_STEPS = 16
const SIDE = 2 * MAX_STEPS + 1

/** Room for the titles above nodes. */
const MARGIN = 32

/** What a layout leaves where it is: groups none of whose nodes move, and nodes in no group. */
export function getFixedObstacles({ windows, groups }: CanvasDocument, targets: ReadonlySet<string>): CanvasBox[] {
  const grouped = new Set(groups.flatMap((group) => group.windowIds))
  return [
    ...groups.filter(({ windowIds }) => !windowIds.some((id) => targets.has(id))),
    ...windows.filter(({ id }) => !targets.has(id) && !grouped.has(id)),
  ]
}

/** Moves everything together to the nearest free place. Where there is none, it stays. */
export function translateAwayFromFixedObstacles(items: readonly LayoutItem[], obstacles: readonly CanvasBox[]): readonly LayoutItem[] {
  const taken = findTakenOffsets(items, obstacles)
  const offset = listOffsets().find(({ x, y }) => !taken[toIndex(x, y)])
  return offset ? moveItems(items, offset.x * STEP, offset.y * STEP) : items
}

/** In steps: where it stands, then ring after ring around it. */
function listOffsets(): { x: number; y: number }[] {
  const offsets = [{ x: 0, y: 0 }]
  for (let ring = 1; ring <= MAX_STEPS; ring += 1) {
    for (let x = -ring; x <= ring; x += 1) offsets.push({ x, y: -ring }, { x, y: ring })
    for (let y = 1 - ring; y < ring; y += 1) offsets.push({ x: -ring, y }, { x: ring, y })
  }
  return offsets
}

/** For every offset whether something would be covered there: each pair of boxes is looked at once instead of a thousand times. */
function findTakenOffsets(items: readonly LayoutItem[], obstacles: readonly CanvasBox[]): Uint8Array {
  const taken = new Uint8Array(SIDE * SIDE)
  for (const { unit, x: left, y: top } of items) {
    for (const obstacle of obstacles) {
      const columns = findOverlappingSteps(left, unit.width, obstacle.x, obstacle.width)
      if (columns.first > columns.last) continue
      const rows = findOverlappingSteps(top, unit.height, obstacle.y, obstacle.height)
      for (let y = rows.first; y <= rows.last; y += 1) {
        for (let x = columns.first; x <= columns.last; x += 1) taken[toIndex(x, y)] = 1
      }
    }
  }
  return taken
}

function findOverlappingSteps(
  start: number,
  length: number,
  obstacleStart: number,
  obstacleLength: number,
): { first: number; last: number } {
  return {
    first: Math.max(-MAX_STEPS, Math.floor((obstacleStart - MARGIN - start - length) / STEP) + 1),
    last: Math.min(MAX_STEPS, Math.ceil((obstacleStart + obstacleLength + MARGIN - start) / STEP) - 1),
  }
}

function toIndex(x: number, y: number): number {
  return (y + MAX_STEPS) * SIDE + x + MAX_STEPS
}
