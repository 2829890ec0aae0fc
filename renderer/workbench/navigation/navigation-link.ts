import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import type { CanvasNavigation } from '#canvas/canvas-navigator'
import { zoomCanvasViewportAtCenter } from './minimap-projection'

type Painter = (viewport: CanvasViewport) => void

export interface NavigationOwner {
  viewportSize: CanvasSize
  /** Both are asked only while there is no surface to navigate. */
  onViewportChange: (viewport: CanvasViewport) => void
  onZoomChange: (zoom: number) => void
}

/**
 * Joins the controls to the canvas surface: what they do is shown at once and stored when the gesture ends, and they follow
 * whatever moves the canvas, without rendering.
 */
export class NavigationLink {
  readonly #painters = new Set<Painter>()
  #owner: NavigationOwner
  #surface: CanvasNavigation | null = null
  #stopFollowing: (() => void) | undefined
  #working: CanvasViewport
  #displayed: CanvasViewport
  #isPreviewing = false

  constructor(viewport: CanvasViewport, owner: NavigationOwner) {
    this.#working = this.#displayed = viewport
    this.#owner = owner
  }

  /** What the controls have reached, also when it isn't stored yet. */
  get working(): CanvasViewport {
    return this.#surface?.getViewport() ?? this.#working
  }

  setOwner(owner: NavigationOwner) {
    this.#owner = owner
  }

  /** Is told of everything that comes to be on the screen. */
  subscribe(paint: Painter): () => void {
    this.#painters.add(paint)
    return () => void this.#painters.delete(paint)
  }

  /** After every render. The stored viewport counts when there is no surface at all; null is one that isn't there yet. */
  follow(surface: CanvasNavigation | null | undefined, stored: CanvasViewport) {
    if ((surface ?? null) !== this.#surface) {
      this.#stopFollowing?.()
      this.#surface = surface ?? null
      this.#stopFollowing = surface?.subscribeViewportPreview((viewport) => this.#paint(viewport))
    }
    this.#paint(surface === undefined ? stored : (surface?.getDisplayedViewport() ?? this.#displayed))
  }

  dispose() {
    this.#stopFollowing?.()
    this.#stopFollowing = undefined
    this.#surface = null
  }

  preview(update: (current: CanvasViewport) => CanvasViewport) {
    if (this.#previewOnSurface(update)) return
    this.#paint(update(this.#working))
    this.#owner.onViewportChange(this.#working)
  }

  /** Zooms about the middle of the screen. */
  previewZoom(zoom: number) {
    const update = (current: CanvasViewport) => zoomCanvasViewportAtCenter(current, zoom, this.#owner.viewportSize)
    if (!this.#previewOnSurface(update)) this.#owner.onZoomChange(zoom)
  }

  /** A gesture has ended. Several events tell so, and often there was none. */
  commit() {
    if (!this.#isPreviewing) return
    this.#isPreviewing = false
    this.#surface?.commitViewport()
    this.#paint(this.#surface?.getDisplayedViewport() ?? this.#working)
  }

  #previewOnSurface(update: (current: CanvasViewport) => CanvasViewport): boolean {
    this.#isPreviewing = true
    if (!this.#surface) return false
    this.#surface.previewViewport(update)
    return true
  }

  #paint(viewport: CanvasViewport) {
    this.#working = this.#displayed = viewport
    for (const paint of this.#painters) paint(viewport)
  }
}
