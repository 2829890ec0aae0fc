import type { Object3D, Ray } from 'three'
import { hitStageLevel } from './camera-view'

/** A hand that clicks moves this far without meaning to. */
export const CLICK_SLACK_PIXELS = 3

interface GroundDrag {
  press: PointerEvent
  object: Object3D
  /** Metres; free when null. */
  step: number | null
  rayAt: (event: PointerEvent) => Ray | undefined
  onMove: () => void
  onEnd: (hasMoved: boolean) => void
}

/** Moves an object across the stage until the pointer is released. False when the press doesn't meet the stage's plane. */
export function startGroundDrag({ press, object, step, rayAt, onMove, onEnd }: GroundDrag): boolean {
  const hit = (event: PointerEvent) => object.parent && hitStageLevel(rayAt(event), object.parent, 0)
  const first = hit(press)
  if (!first) return false
  const offset = object.position.clone().sub(first)
  const snap = (meters: number) => (step ? Math.round(meters / step) / (1 / step) : meters)
  const listening = new AbortController()
  let hasMoved = false

  function move(event: PointerEvent) {
    if (!hasMoved && Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY) <= CLICK_SLACK_PIXELS) return
    const place = hit(event)?.add(offset)
    if (!place) return
    hasMoved = true
    object.position.set(snap(place.x), object.position.y, snap(place.z))
    onMove()
  }

  function end() {
    listening.abort()
    onEnd(hasMoved)
  }

  for (const [type, handle] of [
    ['pointermove', move],
    ['pointerup', end],
    ['pointercancel', end],
  ] as const) {
    window.addEventListener(type, (event) => event.pointerId === press.pointerId && handle(event), { signal: listening.signal })
  }
  return true
}
