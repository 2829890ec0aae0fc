import type { CanvasNavigator } from './canvas-navigator'
import { calculateWheelZoomIntent, canvasWheelGestureIdleMs } from './gesture-tuning'
import { isInBlockingLayer, isPageBlocked, normalizeWheelDelta, shouldRouteWheelToCanvas, WHEEL_SURFACE } from './wheel-routing'

export interface WheelSurfaceOptions {
  wheelSurfaceId?: string | undefined
  wheelGesturesInverted: boolean
}

/** Turns the wheel into navigation until the answered function is called, over the canvas and over panels that belong to it. */
export function followWheel(root: HTMLElement, navigator: CanvasNavigator, options: WheelSurfaceOptions): () => void {
  if (!root.closest(`[${WHEEL_SURFACE}]`)) root.setAttribute(WHEEL_SURFACE, '')
  const wheelSurfaceId = options.wheelSurfaceId ?? root.closest(`[${WHEEL_SURFACE}]`)?.getAttribute(WHEEL_SURFACE) ?? ''

  let lastEvent = Number.NEGATIVE_INFINITY
  let isLocked = false

  function follow(event: WheelEvent) {
    const target = event.target instanceof Element ? event.target : null
    const isCommandWheel = event.metaKey && !event.ctrlKey
    const isExplicitZoom = event.ctrlKey || isCommandWheel
    const { deltaX, deltaY, shiftKey: isShiftHeld } = event
    if (event.timeStamp - lastEvent > canvasWheelGestureIdleMs) isLocked = isPageBlocked()
    lastEvent = event.timeStamp
    const isBlocked = isLocked || isInBlockingLayer(target)
    if (!shouldRouteWheelToCanvas({ target, isBlocked, wheelSurfaceId, deltaX, deltaY, isExplicitZoom, isShiftHeld })) return
    event.preventDefault()

    const bounds = root.getBoundingClientRect()
    const delta = normalizeWheelDelta(event, bounds)
    if (isExplicitZoom || options.wheelGesturesInverted) {
      // With Ctrl the wheel counts like a pinch: travel towards the user zooms out.
      const intent = event.ctrlKey ? calculateWheelZoomIntent(-delta.y, 'pinch') : calculateWheelZoomIntent(delta.y, 'wheel')
      navigator.wheelZoom(intent, { x: event.clientX - bounds.left, y: event.clientY - bounds.top })
    } else {
      navigator.wheelPan(isShiftHeld && delta.x === 0 ? { x: delta.y, y: 0 } : delta)
    }
  }

  // In the capture phase, so that no content keeps a wheel that belongs to the canvas.
  document.addEventListener('wheel', follow, { capture: true, passive: false })
  return () => document.removeEventListener('wheel', follow, { capture: true })
}
