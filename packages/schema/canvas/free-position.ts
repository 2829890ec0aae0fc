import { type CanvasBox, type CanvasSize, rectsIntersect } from './canvas-bounds'

type CanvasPosition = Pick<CanvasBox, 'x' | 'y'>

// World units around a node. The gaps are larger, so that a node that moved beyond another never touches it again.
export const TITLE_ROOM = 28
const SIDE_GAP = 48
/** Seen from far away, a title is twice as high, and still has room between two rows. */
export const rowGap = 72

/** The wanted place, or the next one straight to a side of it where the node covers no other. Rows grow to the right first, as one reads. */
export function findFreePosition(wanted: CanvasPosition, { width, height }: CanvasSize, taken: readonly CanvasBox[]): CanvasPosition {
  const findCovered = ({ x, y }: CanvasPosition) => {
    const room = { x: x - TITLE_ROOM, y: y - TITLE_ROOM, width: width + 2 * TITLE_ROOM, height: height + 2 * TITLE_ROOM }
    return taken.find((box) => rectsIntersect(box, room))
  }
  const sides: { farness: number; moveBeyond: (covered: CanvasBox) => Partial<CanvasPosition> }[] = [
    { farness: 1, moveBeyond: (covered) => ({ x: covered.x + covered.width + SIDE_GAP }) },
    { farness: 2, moveBeyond: (covered) => ({ y: covered.y + covered.height + rowGap }) },
    { farness: 2, moveBeyond: (covered) => ({ x: covered.x - width - SIDE_GAP }) },
    { farness: 3, moveBeyond: (covered) => ({ y: covered.y - height - rowGap }) },
  ]
  const places = sides.map(({ farness, moveBeyond }) => {
    let place = wanted
    for (let covered = findCovered(place); covered; covered = findCovered(place)) place = { ...place, ...moveBeyond(covered) }
    return { place, distance: farness * (Math.abs(place.x - wanted.x) + Math.abs(place.y - wanted.y)) }
  })
  return places.reduce((nearest, next) => (next.distance < nearest.distance ? next : nearest)).place
}
