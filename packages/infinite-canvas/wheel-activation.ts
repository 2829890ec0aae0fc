import type { CanvasPoint } from './canvas-point'
import { applyWheelZoomIntent } from './canvas-zoom'
import { canvasWheelGestureIdleMs, isCanvasWheelPanGestureActivated, isCanvasZoomGestureActivated } from './gesture-tuning'

/** Gathers wheel travel until it is surely a gesture, so that a resting finger moves nothing. */
export class WheelActivation {
  #kind: 'zoom' | 'pan' | undefined
  #isActive = false
  #pan: CanvasPoint = { x: 0, y: 0 }
  #intent = 0
  #resetTimer: ReturnType<typeof setTimeout> | undefined

  /** The intent to apply now, with what was gathered before; nothing while the gesture is not under way. */
  zoom(intent: number, zoom: number): number | undefined {
    this.#take('zoom')
    if (this.#isActive) return intent
    this.#intent += intent
    const gathered = this.#intent
    if (!isCanvasZoomGestureActivated(gathered)) return this.#wait()
    // At a limit there is nothing to begin.
    if (applyWheelZoomIntent(zoom, gathered) === zoom) {
      this.reset()
      return this.#wait()
    }
    this.#start()
    return gathered
  }

  /** The travel to apply now, with what was gathered before; nothing while the gesture is not under way. */
  pan(travel: CanvasPoint): CanvasPoint | undefined {
    this.#take('pan')
    if (this.#isActive) return travel
    this.#pan = { x: this.#pan.x + travel.x, y: this.#pan.y + travel.y }
    const gathered = this.#pan
    if (!isCanvasWheelPanGestureActivated(gathered)) return this.#wait()
    this.#start()
    return gathered
  }

  reset() {
    clearTimeout(this.#resetTimer)
    this.#kind = undefined
    this.#isActive = false
    this.#pan = { x: 0, y: 0 }
    this.#intent = 0
  }

  #take(kind: 'zoom' | 'pan') {
    if (this.#kind === kind) return
    this.reset()
    this.#kind = kind
  }

  #start() {
    clearTimeout(this.#resetTimer)
    this.#isActive = true
  }

  #wait(): undefined {
    clearTimeout(this.#resetTimer)
    this.#resetTimer = setTimeout(() => this.reset(), canvasWheelGestureIdleMs)
  }
}
