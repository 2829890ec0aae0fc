import type { CanvasViewport } from '#schema/canvas/canvas-document'

interface Deps {
  onStep(viewport: CanvasViewport): void
  onArrive(): void
}

/**
 * An animated move of the view, one step a frame. A transition of the world layer would be less work, but the browser draws
 * such a layer in the size in which it sets out: a whole canvas is then more than it can hold, and the window goes dark.
 */
export class FocusTravel {
  readonly #deps: Deps
  #frame: number | undefined

  constructor(deps: Deps) {
    this.#deps = deps
  }

  get isRunning() {
    return this.#frame !== undefined
  }

  /** Goes as long and as smoothly as the transitions of that element. */
  start(from: CanvasViewport, to: CanvasViewport, element: Element) {
    this.stop()
    const { transitionDuration, transitionTimingFunction: easing } = getComputedStyle(element)
    const clock = new KeyframeEffect(null, null, { duration: Number.parseFloat(transitionDuration) * 1000, easing, fill: 'forwards' })
    new Animation(clock).play()
    const step = () => {
      const progress = clock.getComputedTiming().progress ?? 0
      this.#frame = progress < 1 ? requestAnimationFrame(step) : undefined
      if (this.#frame === undefined) this.#deps.onArrive()
      else this.#deps.onStep(between(from, to, progress))
    }
    this.#frame = requestAnimationFrame(step)
  }

  stop() {
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame)
    this.#frame = undefined
  }
}

function between(from: CanvasViewport, to: CanvasViewport, share: number): CanvasViewport {
  const mix = (key: keyof CanvasViewport) => from[key] + (to[key] - from[key]) * share
  return { x: mix('x'), y: mix('y'), zoom: mix('zoom') }
}
