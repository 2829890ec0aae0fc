import { applyWheelZoomIntent } from '#canvas/canvas-zoom'
import { calculateWheelZoomIntent, canvasWheelGestureIdleMs, isCanvasZoomGestureActivated, type WheelInput } from '#canvas/gesture-tuning'
import { normalizeWheelDelta } from '#canvas/wheel-routing'

/** Turns the wheel over the minimap into zoom. What a resting finger does gathers until it is surely a gesture. */
export class MinimapWheel {
  #input: WheelInput | undefined
  #isActive = false
  #gathered = 0
  #resting: ReturnType<typeof setTimeout> | undefined

  /** The zoom to show now; nothing while there is no gesture yet, or no room to zoom. */
  turn(event: Pick<WheelEvent, 'deltaX' | 'deltaY' | 'deltaMode' | 'ctrlKey'>, zoom: number, page: { width: number; height: number }) {
    const input = event.ctrlKey ? 'pinch' : 'wheel'
    if (input !== this.#input) this.#reset()
    this.#input = input
    clearTimeout(this.#resting)
    this.#resting = setTimeout(() => this.#reset(), canvasWheelGestureIdleMs)

    const intent = calculateWheelZoomIntent(-normalizeWheelDelta(event, page).y, input)
    this.#gathered = this.#isActive ? intent : this.#gathered + intent
    if (!this.#isActive && !isCanvasZoomGestureActivated(this.#gathered)) return undefined
    const next = applyWheelZoomIntent(zoom, this.#gathered)
    if (next === zoom) {
      this.#reset()
      return undefined
    }
    this.#isActive = true
    this.#gathered = 0
    return next
  }

  dispose() {
    clearTimeout(this.#resting)
  }

  #reset() {
    this.#input = undefined
    this.#isActive = false
    this.#gathered = 0
  }
}
