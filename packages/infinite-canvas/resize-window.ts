/*
 * Turns the travel of a dragged corner into a new box: first a raw size, then the one that the
 * constraint allows, and last the position.
 */
import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import type { CanvasPoint } from './canvas-point'
import { constrainResizeSize, type ResizeConstraint } from './constrain-resize-size'

export type ResizeCorner = `${'top' | 'bottom'}-${'left' | 'right'}`

/** The box after its corner was dragged that far, in world units. The opposite corner stays. */
export function resizeWindow(box: CanvasBox, corner: ResizeCorner, travel: CanvasPoint, constraint: ResizeConstraint): CanvasBox {
  const [isLeft, isTop] = [corner.includes('left'), corner.includes('top')]
  const raw = { width: box.width + (isLeft ? -travel.x : travel.x), height: box.height + (isTop ? -travel.y : travel.y) }
  // The longer travel leads, the width on a tie: (5, 60) lets the height decide.
  const { width, height } = constrainResizeSize(raw, constraint, Math.abs(travel.x) >= Math.abs(travel.y) ? 'width' : 'height')
  // Counted from the constrained size, or the opposite edge would drift at the least size.
  return { x: isLeft ? box.x + box.width - width : box.x, y: isTop ? box.y + box.height - height : box.y, width, height }
}
