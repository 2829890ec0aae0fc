import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasBox, CanvasSize } from '#schema/canvas/canvas-bounds'

const STEP = 24
/** How far a place that covers the edge of something may be moved off it. */
const NUDGE = 48
const NUDGE_STEP = 4
/** A place so many square pixels better is worth moving an open panel. */
const WORTH_MOVING = 20_000
/** So many more square pixels may be covered for each pixel less between panel and node. From far away nobody sees which node it belongs to. */
const NEARNESS = 150
/** Of places as near, the one around whose middle the node lies. */
const CENTRING = 2
/** Between the panel and what stands beside it. */
const GAP = 8

export interface PanelSurroundings {
  /** Where the panel may stand. */
  room: CanvasBox
  node: CanvasBox
  others: readonly CanvasBox[]
  /** What it must not cover, such as the minimap. */
  covers: readonly CanvasBox[]
}

/** Where a panel covers as little as it can, near its node. All in screen pixels. `now` is where it stands already. */
export function findPanelRoom({ width, height }: CanvasSize, surroundings: PanelSurroundings, now?: CanvasPoint): CanvasPoint {
  const { room, node, others, covers } = surroundings
  const [right, bottom] = [Math.max(room.x, room.x + room.width - width), Math.max(room.y, room.y + room.height - height)]
  const inSight = others.filter((other) => getSharedArea(other, room) > 0)

  function rate({ x, y }: CanvasPoint): number {
    const panel = { x: x - GAP, y: y - GAP, width: width + 2 * GAP, height: height + 2 * GAP }
    const gap = Math.hypot(
      Math.max(0, x - node.x - node.width, node.x - x - width),
      Math.max(0, y - node.y - node.height, node.y - y - height),
    )
    const offCentre = Math.hypot(x + width / 2 - node.x - node.width / 2, y + height / 2 - node.y - node.height / 2)
    const cover = (boxes: readonly CanvasBox[]) => boxes.reduce((sum, box) => sum + getSharedArea(box, panel), 0)
    return cover(inSight) + 4 * cover([node]) + 10 * cover(covers) + NEARNESS * gap + CENTRING * offCentre
  }

  const isFree = (place: CanvasPoint) => [node, ...inSight].every((other) => getSharedArea(other, { ...place, width, height }) === 0)

  /** From the lower left, since of places as good the first one is taken. */
  function findBest(from: CanvasPoint, to: CanvasPoint, step: number): CanvasPoint {
    let best = { x: from.x, y: to.y }
    let least = rate(best)
    for (let y = to.y; y >= from.y; y -= step) {
      for (let x = from.x; x <= to.x; x += step) {
        const rating = rate({ x, y })
        if (rating < least) [best, least] = [{ x, y }, rating]
      }
    }
    return best
  }

  const best = findBest(room, { x: right, y: bottom }, STEP)
  const isInRoom = now && now.x >= room.x && now.x <= right && now.y >= room.y && now.y <= bottom
  const place = isInRoom && rate(now) < rate(best) + WORTH_MOVING ? now : best
  if (isFree(place)) return place
  const beside = findBest(
    { x: Math.max(room.x, place.x - NUDGE), y: Math.max(room.y, place.y - NUDGE) },
    { x: Math.min(right, place.x + NUDGE), y: Math.min(bottom, place.y + NUDGE) },
    NUDGE_STEP,
  )
  return isFree(beside) ? beside : place
}

function getSharedArea(first: CanvasBox, second: CanvasBox): number {
  const width = Math.min(first.x + first.width, second.x + second.width) - Math.max(first.x, second.x)
  const height = Math.min(first.y + first.height, second.y + second.height) - Math.max(first.y, second.y)
  return width > 0 && height > 0 ? width * height : 0
}
