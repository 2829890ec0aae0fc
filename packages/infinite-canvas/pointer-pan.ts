import type { CanvasPoint } from './canvas-point'
import { isCanvasPointerPanGestureActivated } from './gesture-tuning'

/** A press that drags the canvas once it has moved far enough. */
export class PointerPan {
  #pointerId = -1
  #start: CanvasPoint = { x: 0, y: 0 }
  #last: CanvasPoint = { x: 0, y: 0 }
  #isActive = false

  get pointerId() {
    return this.#pointerId
  }

  get isTracking() {
    return this.#pointerId !== -1
  }

  get isActive() {
    return this.#isActive
  }

  press(pointerId: number, point: CanvasPoint) {
    this.#pointerId = pointerId
    this.#start = this.#last = point
  }

  /** How far the canvas moves now; the first step covers the whole way from the press. */
  move(point: CanvasPoint): CanvasPoint | undefined {
    this.#isActive ||= isCanvasPointerPanGestureActivated({ x: point.x - this.#start.x, y: point.y - this.#start.y })
    if (!this.#isActive) return undefined
    const step = { x: point.x - this.#last.x, y: point.y - this.#last.y }
    this.#last = point
    return step
  }

  release() {
    this.#pointerId = -1
    this.#isActive = false
  }
}
