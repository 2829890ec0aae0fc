import { type CanvasBox, type CanvasSize, getBoundsForItems } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'

/** How far the lens reaches beyond the view on each side, as a share of the view. */
const MARGIN = 0.3

/**
 * A frame in the world layer that follows the view and clips the content. The browser keeps the whole layer drawn and sorted
 * while gestures hold it; the lens spares it everything that is far from the screen.
 */
export class CanvasLens {
  readonly #frame: HTMLElement
  readonly #content: HTMLElement
  #box: CanvasBox | undefined

  constructor(frame: HTMLElement, content: HTMLElement) {
    this.#frame = frame
    this.#content = content
  }

  /** Moves only when a part of the views lies outside. */
  cover(...views: readonly CanvasBox[]) {
    const current = this.#box
    if (!current || !views.every((view) => contains(current, view))) this.centre(...views)
  }

  /** Leaves the same room on all sides. */
  centre(...views: readonly CanvasBox[]) {
    const bounds = getBoundsForItems(views)
    if (!bounds) return
    const [x, y] = [bounds.x - bounds.width * MARGIN, bounds.y - bounds.height * MARGIN]
    const [width, height] = [bounds.width * (1 + 2 * MARGIN), bounds.height * (1 + 2 * MARGIN)]
    this.#box = { x, y, width, height }
    this.#frame.style.translate = `${x}px ${y}px`
    this.#frame.style.width = `${width}px`
    this.#frame.style.height = `${height}px`
    this.#content.style.translate = `${-x}px ${-y}px`
  }
}

/** The part of the world that a surface of that size shows. */
export function getViewBox({ x, y, zoom }: CanvasViewport, { width, height }: CanvasSize): CanvasBox {
  return { x: -x / zoom, y: -y / zoom, width: width / zoom, height: height / zoom }
}

function contains(outer: CanvasBox, inner: CanvasBox): boolean {
  return (
    inner.x >= outer.x &&
    inner.y >= outer.y &&
    inner.x + inner.width <= outer.x + outer.width &&
    inner.y + inner.height <= outer.y + outer.height
  )
}
