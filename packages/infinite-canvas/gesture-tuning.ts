import type { CanvasPoint } from './canvas-point'

/** The browser reports a pinch as a wheel with Ctrl held. */
export type WheelInput = 'pinch' | 'wheel'

/** A wheel that rests this long has ended its gesture. Notches of a slowly turned mouse wheel come closer together. */
export const canvasWheelGestureIdleMs = 160

const INTENT_PER_PIXEL: Record<WheelInput, number> = { pinch: 0.01, wheel: 0.0016 }
/** A notch of a mouse wheel counts about 100 pixels, with Ctrl, too; a pinch comes in steps of a few. */
const MAX_STEP = 0.2

const MIN_ZOOM_INTENT = 0.01
const MIN_WHEEL_PAN = 2
const MIN_POINTER_PAN = 3

/** Turns wheel travel in pixels (positive zooms in) into a relative zoom step. */
export function calculateWheelZoomIntent(delta: number, input: WheelInput): number {
  return Math.max(-MAX_STEP, Math.min(MAX_STEP, delta * INTENT_PER_PIXEL[input]))
}

// What a resting finger or a trembling hand does is no gesture yet.
export const isCanvasZoomGestureActivated = (intent: number) => Math.abs(intent) >= MIN_ZOOM_INTENT
export const isCanvasWheelPanGestureActivated = ({ x, y }: CanvasPoint) => Math.hypot(x, y) >= MIN_WHEEL_PAN
export const isCanvasPointerPanGestureActivated = ({ x, y }: CanvasPoint) => Math.hypot(x, y) >= MIN_POINTER_PAN
