import type { CanvasDocument, CanvasViewport } from '#schema/canvas/canvas-document'
import type { CanvasEditor } from '../editor/canvas-editor'
import type { FocusTransition } from '../editor/editor-state'
import { getDisplayedViewport } from './displayed-viewport'

/** A little longer than the surface's animation. */
const TRAVEL_MS = 460

const ARRIVED: FocusTransition = {
  focusTransitioning: false,
  focusTransitionRenderViewport: null,
  focusTransitionLightweight: false,
  focusTransitionSettling: false,
}

/** Moves the viewport, in front of the user's eyes or at once. Each move takes the place of the one before it. */
export class ViewportTravel {
  readonly #editor: CanvasEditor
  #frame = 0
  #timer: ReturnType<typeof setTimeout> | undefined
  #arrive: (() => void) | undefined

  constructor(editor: CanvasEditor) {
    this.#editor = editor
  }

  /** Draws what lies in the one view on the whole way: unless told otherwise, in that where it sets out. */
  travelTo(viewport: CanvasViewport, drawnViewport = getDisplayedViewport(this.#editor)) {
    const { set, documentRef } = this.#editor
    const document = documentRef.current
    const isHeavy = shouldUseLightweightCanvasFocusTransition(document, window.devicePixelRatio)
    this.#cancel()
    set({
      focusTransitioning: true,
      focusTransitionRenderViewport: drawnViewport,
      focusTransitionLightweight: isHeavy,
      focusTransitionSettling: false,
    })
    // The light cards must be on the screen before anything moves.
    if (isHeavy) this.#afterTwoFrames(() => this.#depart(viewport, isHeavy))
    else this.#depart(viewport, isHeavy)
  }

  /** Acts once the move that is under way has ended and what it hid is shown again, unless another one takes its place. */
  onArrival(act: () => void) {
    this.#arrive = act
  }

  jumpTo(viewport: CanvasViewport) {
    this.stop()
    this.navigate(viewport)
  }

  navigate(viewport: CanvasViewport) {
    const surface = this.#editor.canvasNavigationRef.current
    if (surface) surface.navigateViewport(viewport)
    else this.#editor.updateViewport(viewport)
  }

  stop() {
    this.#cancel()
    this.#editor.set(ARRIVED)
  }

  #depart(viewport: CanvasViewport, isHeavy: boolean) {
    this.navigate(viewport)
    this.#timer = setTimeout(() => {
      if (!isHeavy) return this.#finish()
      this.#editor.set({ ...ARRIVED, focusTransitioning: true, focusTransitionSettling: true })
      this.#afterTwoFrames(() => this.#finish())
    }, TRAVEL_MS)
  }

  #finish() {
    const arrive = this.#arrive
    this.stop()
    if (arrive) this.#afterTwoFrames(arrive)
  }

  #afterTwoFrames(act: () => void) {
    this.#frame = requestAnimationFrame(() => {
      this.#frame = requestAnimationFrame(act)
    })
  }

  #cancel() {
    this.#arrive = undefined
    cancelAnimationFrame(this.#frame)
    clearTimeout(this.#timer)
  }
}

/**
 * Whether so much is on the canvas that it would stutter if all of it moved in full detail. Dense screens draw four times as
 * much. It takes thousands of nodes: with light cards the pictures go away before the move and come back after it.
 */
function shouldUseLightweightCanvasFocusTransition(
  { windows, groups, connections }: Pick<CanvasDocument, 'windows' | 'groups' | 'connections'>,
  devicePixelRatio: number,
): boolean {
  const weight = windows.length + groups.length + connections.length / 4
  return weight > (devicePixelRatio > 1.5 ? 2000 : 4000)
}
