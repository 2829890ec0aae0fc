import type { CanvasBox, CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'

// How far the lens reaches beyond the view on each side, as shares of the view. Each of its moves during a gesture takes
// time, and all that lies in it takes a little with every change of a node.
const TRAVEL_MARGIN = 0.8
const REST_MARGIN = 0.3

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

  /** Follows a moving view. */
  follow(view: CanvasBox) {
    if (!this.#box || !contains(this.#box, view)) this.#place(view, TRAVEL_MARGIN)
  }

  settle(view: CanvasBox) {
    this.#place(view, REST_MARGIN)
  }

  #place(view: CanvasBox, margin: number) {
    const [x, y] = [view.x - view.width * margin, view.y - view.height * margin]
    const [width, height] = [view.width * (1 + 2 * margin), view.height * (1 + 2 * margin)]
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
