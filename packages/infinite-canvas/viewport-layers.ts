import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { applyCanvasGridViewport, carryCanvasGrid } from './canvas-grid'
import { CanvasLens, getViewBox } from './canvas-lens'
import { restLights } from './connection-lights'

/**
 * The depth of zero gives the content a layer of its own, which is moved without being drawn anew. An animation would do so, too, but
 * with one the browser takes every pulsing button and every running video in the content for something that may cover all
 * that lies after it, and gives thousands of nodes a layer each.
 */
export const worldTransform = ({ x, y, zoom }: CanvasViewport) => `translate3d(${x}px, ${y}px, 0) scale(${zoom})`

/** How much larger names and selection frames are drawn, to be seen from far away. */
const LEGIBLE_SCALE = '--legible-scale'
/** The zoom at which they are as small as they may get. */
const LEAST_LEGIBLE_ZOOM = 0.7
const LEGIBLE_STEPS = [1, 1.25, 1.6, 2, 2.5, 3.2]

export function getLegibleScale(zoom: number): number {
  return LEGIBLE_STEPS.find((step) => step * zoom >= LEAST_LEGIBLE_ZOOM) ?? LEGIBLE_STEPS.at(-1)!
}

export interface ViewportElements {
  root: HTMLElement
  grid: HTMLElement
  world: HTMLElement
  lens: HTMLElement
  content: HTMLElement
}

/** The elements that show a viewport. A gesture writes their styles directly; React renders them only once. */
export class ViewportLayers {
  readonly root: HTMLElement
  readonly world: HTMLElement
  readonly #grid: HTMLElement
  readonly #lens: CanvasLens
  readonly #hold: Animation
  readonly #sizes: ResizeObserver
  #size: CanvasSize
  #shown: CanvasViewport | undefined
  #drawnGrid: CanvasViewport | undefined

  constructor({ root, grid, world, lens, content }: ViewportElements) {
    this.root = root
    this.world = world
    this.#grid = grid
    this.#lens = new CanvasLens(lens, content)
    this.#hold = holdLayer(grid)
    this.#size = { width: root.clientWidth, height: root.clientHeight }
    this.#sizes = new ResizeObserver(() => {
      this.#size = { width: root.clientWidth, height: root.clientHeight }
      if (this.#shown) this.#lens.follow(getViewBox(this.#shown, this.#size))
    })
    this.#sizes.observe(root)
  }

  dispose() {
    this.#sizes.disconnect()
    this.#hold.cancel()
  }

  /** Shows a step of a gesture. */
  show(viewport: CanvasViewport) {
    this.#move(viewport)
    this.#lens.follow(getViewBox(viewport, this.#size))
    if (!this.#drawnGrid || !carryCanvasGrid(this.#grid, this.#drawnGrid, viewport)) this.#drawGrid(viewport)
  }

  /** Shows a viewport that stays for a while. */
  settle(viewport: CanvasViewport) {
    this.#move(viewport)
    this.#lens.settle(getViewBox(viewport, this.#size))
    this.#drawGrid(viewport)
    this.#keepLegible(viewport.zoom)
  }

  /** Every step computes the styles of the whole content anew, so there are few. */
  #keepLegible(zoom: number) {
    const scale = String(getLegibleScale(zoom))
    if (this.world.style.getPropertyValue(LEGIBLE_SCALE) !== scale) this.world.style.setProperty(LEGIBLE_SCALE, scale)
  }

  #move(viewport: CanvasViewport) {
    this.#shown = viewport
    this.world.style.transform = worldTransform(viewport)
  }

  #drawGrid(viewport: CanvasViewport) {
    applyCanvasGridViewport(this.#grid, viewport)
    this.#drawnGrid = viewport
  }

  setNavigating(isNavigating: boolean) {
    this.root.classList.toggle('is-navigating', isNavigating)
    const lights = this.root.querySelector<SVGSVGElement>('.canvas-connection-lights')
    if (lights) restLights(lights, 'navigation', isNavigating)
  }
}

/**
 * An animation that adds nothing and never runs. A layer that is being animated is moved by the browser as it is; for any
 * other one it sorts all content of the page into layers anew with every step, which takes longer than a frame here.
 */
function holdLayer(element: HTMLElement): Animation {
  const hold = element.animate({ transform: ['none', 'none'] }, { duration: 1, composite: 'add' })
  hold.pause()
  return hold
}
