import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { applyCanvasGridViewport } from './canvas-grid'
import { readDisplayedCanvasViewport } from './read-displayed-canvas-viewport'

/** During a gesture the grid is drawn anew at most this often. */
export const gridViewportRenderIntervalMs = 12

export const worldTransform = ({ x, y, zoom }: CanvasViewport) => `translate(${x}px, ${y}px) scale(${zoom})`

/** The elements that show a viewport. A gesture writes their styles directly; React renders them only once. */
export class ViewportLayers {
  readonly root: HTMLElement
  readonly #world: HTMLElement
  readonly #grid: HTMLElement
  #gridTime = 0

  constructor(elements: { root: HTMLElement; world: HTMLElement; grid: HTMLElement }) {
    this.root = elements.root
    this.#world = elements.world
    this.#grid = elements.grid
  }

  show(viewport: CanvasViewport, withGrid: boolean) {
    this.#world.style.transform = worldTransform(viewport)
    const now = performance.now()
    if (!withGrid && now - this.#gridTime < gridViewportRenderIntervalMs) return
    applyCanvasGridViewport(this.#grid, viewport)
    this.#gridTime = now
  }

  read(): CanvasViewport | undefined {
    return readDisplayedCanvasViewport(this.#world)
  }

  get isAnimated() {
    return this.#world.style.transition !== 'none'
  }

  /** Stops an animated move where it stands. */
  stopTransitions() {
    this.#world.style.transition = this.#grid.style.transition = 'none'
  }

  /** Leaves the transitions to the style sheet again. */
  restoreTransitions() {
    this.#world.style.transition = this.#grid.style.transition = ''
  }

  setNavigating(isNavigating: boolean) {
    this.root.classList.toggle('is-navigating', isNavigating)
    const connections = this.root.querySelector<SVGSVGElement>('.canvas-connections')
    if (isNavigating) connections?.pauseAnimations()
    else connections?.unpauseAnimations()
  }
}
