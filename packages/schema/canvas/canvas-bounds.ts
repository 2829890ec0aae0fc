/** World units. */
export interface CanvasSize {
  width: number
  height: number
}

export interface CanvasBox extends CanvasSize {
  x: number
  y: number
}

/** The smallest box around all items, grown by the padding on every side. */
export function getBoundsForItems(items: readonly CanvasBox[], padding = 0): CanvasBox | undefined {
  if (items.length === 0) return undefined
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const { x, y, width, height } of items) {
    left = Math.min(left, x)
    top = Math.min(top, y)
    right = Math.max(right, x + width)
    bottom = Math.max(bottom, y + height)
  }
  return { x: left - padding, y: top - padding, width: right - left + 2 * padding, height: bottom - top + 2 * padding }
}

/** The box in the new size around the same centre. */
export function centerSize({ x, y, width, height }: CanvasBox, size: CanvasSize): CanvasBox {
  return { x: x + (width - size.width) / 2, y: y + (height - size.height) / 2, width: size.width, height: size.height }
}

/** Boxes that only touch don't intersect. */
export function rectsIntersect(first: CanvasBox, second: CanvasBox): boolean {
  return (
    first.x < second.x + second.width &&
    second.x < first.x + first.width &&
    first.y < second.y + second.height &&
    second.y < first.y + first.height
  )
}
