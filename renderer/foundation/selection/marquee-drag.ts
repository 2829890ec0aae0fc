/*
 * Turns the pointer positions of one drag into a rectangle and a selection. The start is kept in
 * content coordinates, which count the scroll offset in, so it stays at its place in the
 * collection while the surface scrolls. Moves and scroll events just ask for an animation frame;
 * that frame scrolls near an edge, shows the rectangle and selects from the measured items. Both
 * finish and cancel end in stop, which drops the waiting frame and the scroll listener.
 */
import { getMarqueeSelection, type MarqueeItemRect, type MarqueeRect } from './collection-selection'

const START_DISTANCE_PX = 4
const EDGE_PX = 40
const MAX_SCROLL_STEP_PX = 24

interface Press {
  pointerId: number
  clientX: number
  clientY: number
  ctrlKey: boolean
  metaKey: boolean
}

interface Deps {
  surface: HTMLElement
  selectedIds: ReadonlySet<string>
  measureItems(): readonly MarqueeItemRect[]
  /** Draws the rectangle; null takes it away. */
  show(rect: MarqueeRect | null): void
  select(selectedIds: ReadonlySet<string>): void
}

/** One drag over the empty space of a collection, from the press to its end. */
export class MarqueeDrag {
  readonly pointerId: number
  readonly toggles: boolean
  readonly #deps: Deps
  readonly #start: { x: number; y: number }
  readonly #press: Press
  readonly #scrolling = new AbortController()
  /**
   * Kept in viewport coordinates, because under a resting pointer the content point changes as the
   * surface scrolls.
   */
  #client: { clientX: number; clientY: number }
  #items: readonly MarqueeItemRect[]
  #started = false
  #frame = 0

  constructor(press: Press, deps: Deps) {
    this.pointerId = press.pointerId
    this.toggles = press.ctrlKey || press.metaKey
    this.#deps = deps
    this.#press = press
    this.#client = press
    this.#start = this.#contentPoint(press)
    this.#items = deps.measureItems()
    const follow = (event: Event) => {
      // A list that scrolls by itself inside the surface moves its items under the rectangle.
      if (event.target !== deps.surface) this.#items = deps.measureItems()
      this.#requestDrawing()
    }
    // Scroll events of inner elements do not bubble, so the listener has to capture to hear them.
    deps.surface.addEventListener('scroll', follow, { capture: true, signal: this.#scrolling.signal })
  }

  move({ clientX, clientY }: { clientX: number; clientY: number }): void {
    this.#client = { clientX, clientY }
    this.#requestDrawing()
  }

  finish(): void {
    // Draws at once instead of waiting for a frame; if this scrolls and asks for another frame,
    // stop cancels it.
    this.#draw()
    this.stop()
  }

  /** Ends the drag and brings back what was selected before it. */
  cancel(): void {
    this.stop()
    this.#deps.select(this.#deps.selectedIds)
  }

  stop(): void {
    // A frame left waiting would select again after cancel has restored the old selection.
    cancelAnimationFrame(this.#frame)
    this.#scrolling.abort()
    this.#deps.show(null)
  }

  #requestDrawing(): void {
    cancelAnimationFrame(this.#frame)
    this.#frame = requestAnimationFrame(() => this.#draw())
  }

  #draw(): void {
    const { clientX, clientY } = this.#client
    // Stays true once reached, so coming back near the start does not end the drag. A move by 2 px
    // both ways is about 2.8 px and draws nothing yet.
    this.#started ||= Math.hypot(clientX - this.#press.clientX, clientY - this.#press.clientY) >= START_DISTANCE_PX
    if (!this.#started) return
    // Comes before the content point, which reads the scroll offset that this changes.
    const scrolled = this.#scrollNearEdge()
    const { x, y } = this.#contentPoint(this.#client)
    const rect = {
      left: Math.min(x, this.#start.x),
      top: Math.min(y, this.#start.y),
      right: Math.max(x, this.#start.x),
      bottom: Math.max(y, this.#start.y),
    }
    this.#deps.show(rect)
    this.#deps.select(getMarqueeSelection(rect, this.#items, this.#deps.selectedIds, this.toggles))
    // Keeps scrolling under a resting pointer until the offset no longer changes.
    if (scrolled) this.#requestDrawing()
  }

  #scrollNearEdge(): boolean {
    const { surface } = this.#deps
    const y = this.#client.clientY - surface.getBoundingClientRect().top - surface.clientTop
    // In a surface 100 px high the edge shrinks to 25 px. With 160 px it is 40, so a pointer at
    // 150 is 30 px deep and scrolls by 8 px.
    const edge = Math.min(EDGE_PX, surface.clientHeight / 4)
    const above = edge - y
    const below = y - (surface.clientHeight - edge)
    const before = surface.scrollTop
    if (above > 0) surface.scrollTop -= scrollStep(above)
    else if (below > 0) surface.scrollTop += scrollStep(below)
    return surface.scrollTop !== before
  }

  /** Points outside the visible part count as its nearest point. */
  #contentPoint({ clientX, clientY }: { clientX: number; clientY: number }) {
    const { surface } = this.#deps
    const box = surface.getBoundingClientRect()
    const x = clientX - box.left - surface.clientLeft
    const y = clientY - box.top - surface.clientTop
    return {
      x: Math.min(Math.max(x, 0), surface.clientWidth) + surface.scrollLeft,
      y: Math.min(Math.max(y, 0), surface.clientHeight) + surface.scrollTop,
    }
  }
}

const scrollStep = (depth: number) => Math.min(MAX_SCROLL_STEP_PX, Math.ceil(depth / 4))
