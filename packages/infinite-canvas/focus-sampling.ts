import type { CanvasViewport } from '#schema/canvas/canvas-document'

interface Deps {
  /** What the screen shows now; nothing when the animated move is over or can't be read. */
  read(): CanvasViewport | undefined
  onSample(viewport: CanvasViewport): void
  onEnd(): void
}

/** An animated move takes less. */
const LONGEST_MS = 500

/** Follows an animated move of the world layer frame by frame, so that others can draw what the screen shows. */
export class FocusSampling {
  readonly #deps: Deps
  #frame: number | undefined

  constructor(deps: Deps) {
    this.#deps = deps
  }

  get isRunning() {
    return this.#frame !== undefined
  }

  start(target: CanvasViewport) {
    this.stop()
    const begin = performance.now()
    const sample = () => {
      const shown = this.#deps.read()
      const isOver = !shown || isClose(shown, target) || performance.now() - begin >= LONGEST_MS
      this.#frame = isOver ? undefined : requestAnimationFrame(sample)
      this.#deps.onSample(isOver ? target : shown)
      if (isOver) this.#deps.onEnd()
    }
    this.#frame = requestAnimationFrame(sample)
  }

  stop() {
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame)
    this.#frame = undefined
  }
}

function isClose(shown: CanvasViewport, target: CanvasViewport): boolean {
  const isOffsetClose = (axis: 'x' | 'y') => Math.abs(shown[axis] - target[axis]) <= Math.max(0.02, 0.000001 * Math.abs(target[axis]))
  return isOffsetClose('x') && isOffsetClose('y') && Math.abs(shown.zoom - target.zoom) <= 0.00001
}
