import type { CanvasViewport } from '#schema/canvas/canvas-document'
import type { CanvasPoint } from './canvas-point'
import { applyWheelZoomIntent, isSameViewport, zoomViewportAt } from './canvas-zoom'
import { FocusTravel } from './focus-travel'
import { canvasWheelGestureIdleMs } from './gesture-tuning'
import { type PendingViewportCommits, recordPendingViewportCommit, takePendingViewportCommit } from './pending-viewport-commits'
import { PointerPan } from './pointer-pan'
import type { ViewportLayers } from './viewport-layers'
import { WheelActivation } from './wheel-activation'

export type ViewportListener = (viewport: CanvasViewport) => void

/** What the surface's owner and the minimap navigate with. */
export interface CanvasNavigation {
  /** The viewport that gestures have reached, also when it isn't stored yet. */
  getViewport(): CanvasViewport
  /** What the screen shows, also in the middle of an animated move. */
  getDisplayedViewport(): CanvasViewport
  /** Told of every viewport that is shown; answers how to stop listening. */
  subscribeViewportPreview(listener: ViewportListener): () => void
  /** Shows a viewport as a step of a gesture. It is committed when nothing follows for a moment. */
  previewViewport(next: CanvasViewport | ((current: CanvasViewport) => CanvasViewport)): void
  commitViewport(): void
  /** Moves there, animated while the surface's owner has set `focusTransitioning`. */
  navigateViewport(next: CanvasViewport): void
}

export interface NavigatorOwner {
  focusTransitioning: boolean
  onViewportChange: ViewportListener
  onNavigationActiveChange?: ((isActive: boolean) => void) | undefined
  /** Asks for a render, after which the surface reconciles. */
  requestRender(): void
}

/**
 * Keeps the viewport while it moves. Gestures change a working viewport, which is written to the layers once per frame
 * and given to the owner once, when the gesture has ended.
 */
export class CanvasNavigator implements CanvasNavigation {
  readonly #wheel = new WheelActivation()
  readonly #pan = new PointerPan()
  readonly #travel: FocusTravel
  readonly #previewListeners = new Set<ViewportListener>()
  #owner: NavigatorOwner
  #layers: ViewportLayers | undefined
  #working: CanvasViewport
  #displayed: CanvasViewport
  /** The owner's viewport as it came last. */
  #received: CanvasViewport | undefined
  #pendingCommits: PendingViewportCommits = []
  #target: CanvasViewport | undefined
  #pendingZoom: { intent: number; anchor: CanvasPoint } | undefined
  #renderFrame: number | undefined
  #commitTimer: ReturnType<typeof setTimeout> | undefined
  #isNavigating = false
  #reportedActive = false

  constructor(viewport: CanvasViewport, owner: NavigatorOwner) {
    this.#working = this.#displayed = viewport
    this.#owner = owner
    this.#travel = new FocusTravel({
      onStep: (shown) => {
        this.#layers?.show(shown)
        this.#publish(shown)
      },
      onArrive: () => {
        this.#settle()
        this.#reportActive()
      },
    })
  }

  /** Works on these elements until the answered function is called. */
  mount(layers: ViewportLayers): () => void {
    this.#layers = layers
    layers.settle(this.#working)
    return () => {
      this.#stopGestures()
      this.#setNavigating(false)
      layers.dispose()
      this.#layers = undefined
    }
  }

  setOwner(owner: NavigatorOwner) {
    const wasTransitioning = this.#owner.focusTransitioning
    this.#owner = owner
    // Rendering writes the root's classes anew.
    if (this.#isNavigating) this.#layers?.root.classList.add('is-navigating')
    if (this.#pan.isActive) this.#layers?.root.classList.add('is-panning')
    if (!wasTransitioning || owner.focusTransitioning || !this.#travel.isRunning) return
    this.#travel.stop()
    this.#settle()
    this.#reportActive()
  }

  /** Takes the owner's viewport after a render. Late echoes of the surface's own commits are no changes. */
  reconcile(viewport: CanvasViewport) {
    const isRepeated = this.#received !== undefined && isSameViewport(viewport, this.#received)
    this.#received = viewport
    const stillPending = takePendingViewportCommit(this.#pendingCommits, viewport)
    if (stillPending) this.#pendingCommits = stillPending
    if (this.#target) {
      const target = this.#target
      this.#target = undefined
      this.#applyOutsideViewport(target)
    } else if (!stillPending && !isRepeated) {
      this.#pendingCommits = []
      this.#applyOutsideViewport(viewport)
    }
  }

  getViewport = () => this.#working
  getDisplayedViewport = () => this.#displayed

  subscribeViewportPreview = (listener: ViewportListener) => {
    this.#previewListeners.add(listener)
    return () => void this.#previewListeners.delete(listener)
  }

  previewViewport = (next: CanvasViewport | ((current: CanvasViewport) => CanvasViewport)) => {
    this.#beginNavigation()
    this.#foldInZoom()
    this.#working = typeof next === 'function' ? next(this.#working) : next
    this.#scheduleRender()
  }

  commitViewport = () => {
    // A gesture that paused long enough was committed then.
    if (!this.#isNavigating) return
    this.#cancelScheduled()
    this.#foldInZoom()
    this.#wheel.reset()
    this.#settle()
    this.#recordCommit(this.#working)
    this.#setNavigating(false)
    this.#owner.onViewportChange(this.#working)
  }

  navigateViewport = (next: CanvasViewport) => {
    this.#cancelScheduled()
    this.#target = next
    this.#recordCommit(next)
    this.#owner.onViewportChange(next)
    this.#owner.requestRender()
  }

  wheelZoom(intent: number, anchor: CanvasPoint) {
    const accepted = this.#wheel.zoom(intent, this.#working.zoom)
    if (accepted === undefined) return
    this.#beginNavigation()
    this.#pendingZoom = { intent: (this.#pendingZoom?.intent ?? 0) + accepted, anchor }
    this.#scheduleRender()
  }

  wheelPan(travel: CanvasPoint) {
    const accepted = this.#wheel.pan(travel)
    if (accepted) this.#moveBy({ x: -accepted.x, y: -accepted.y })
  }

  /** Follows a press that may become a pan. False when another one is followed already. */
  pressPointer(pointerId: number, point: CanvasPoint): boolean {
    if (this.#pan.isTracking) return false
    this.#pan.press(pointerId, point)
    this.#layers?.root.setPointerCapture(pointerId)
    return true
  }

  movePointer(pointerId: number, point: CanvasPoint) {
    if (pointerId !== this.#pan.pointerId) return
    const wasActive = this.#pan.isActive
    const step = this.#pan.move(point)
    if (!step) return
    if (!wasActive) {
      clearTimeout(this.#commitTimer)
      this.#layers?.root.classList.add('is-panning')
    }
    this.#moveBy(step)
  }

  /** The press ended, however it ended. What it has moved so far stays. */
  releasePointer(pointerId: number) {
    if (pointerId !== this.#pan.pointerId) return
    const wasActive = this.#pan.isActive
    this.#releasePan()
    if (wasActive) this.commitViewport()
  }

  /** The window lost the focus: what the gesture waits for may never come. */
  interrupt() {
    this.#releasePan()
    if (this.#isNavigating) this.commitViewport()
  }

  get isPanning() {
    return this.#pan.isActive
  }

  get isTurnedByWheel() {
    return this.#isNavigating && !this.#pan.isTracking
  }

  #moveBy({ x, y }: CanvasPoint) {
    this.#beginNavigation()
    this.#foldInZoom()
    this.#working = { ...this.#working, x: this.#working.x + x, y: this.#working.y + y }
    this.#scheduleRender()
  }

  #foldInZoom() {
    const zoom = this.#pendingZoom
    this.#pendingZoom = undefined
    if (zoom) this.#working = zoomViewportAt(this.#working, applyWheelZoomIntent(this.#working.zoom, zoom.intent), zoom.anchor)
  }

  #scheduleRender() {
    this.#renderFrame ??= requestAnimationFrame(() => {
      this.#renderFrame = undefined
      this.#foldInZoom()
      this.#layers?.show(this.#working)
      this.#publish(this.#working)
      if (this.#pan.isActive) return
      clearTimeout(this.#commitTimer)
      this.#commitTimer = setTimeout(this.commitViewport, canvasWheelGestureIdleMs)
    })
  }

  #settle() {
    this.#layers?.settle(this.#working)
    this.#publish(this.#working)
  }

  #publish(viewport: CanvasViewport) {
    this.#displayed = viewport
    for (const listener of this.#previewListeners) listener(viewport)
  }

  #recordCommit(viewport: CanvasViewport) {
    this.#pendingCommits = recordPendingViewportCommit(this.#pendingCommits, this.#received ?? viewport, viewport)
  }

  #beginNavigation() {
    if (this.#isNavigating) return
    if (this.#travel.isRunning) {
      // The gesture goes on from what is on the screen.
      this.#travel.stop()
      this.#working = this.#displayed
    }
    this.#setNavigating(true)
  }

  #applyOutsideViewport(viewport: CanvasViewport) {
    this.#stopGestures()
    this.#working = viewport
    if (this.#owner.focusTransitioning && this.#layers) this.#travel.start(this.#displayed, viewport, this.#layers.world)
    else this.#settle()
    this.#setNavigating(false)
  }

  #stopGestures() {
    this.#cancelScheduled()
    this.#pendingZoom = undefined
    this.#wheel.reset()
    this.#releasePan()
    this.#travel.stop()
  }

  #releasePan() {
    const { pointerId } = this.#pan
    this.#pan.release()
    this.#layers?.root.classList.remove('is-panning')
    if (this.#layers?.root.hasPointerCapture(pointerId)) this.#layers.root.releasePointerCapture(pointerId)
  }

  #cancelScheduled() {
    clearTimeout(this.#commitTimer)
    if (this.#renderFrame !== undefined) cancelAnimationFrame(this.#renderFrame)
    this.#renderFrame = undefined
  }

  #setNavigating(isNavigating: boolean) {
    if (this.#isNavigating !== isNavigating) this.#layers?.setNavigating(isNavigating)
    this.#isNavigating = isNavigating
    this.#reportActive()
  }

  #reportActive() {
    const isActive = this.#isNavigating || this.#travel.isRunning
    if (isActive === this.#reportedActive) return
    this.#reportedActive = isActive
    this.#owner.onNavigationActiveChange?.(isActive)
  }
}
