export const WHEEL_SURFACE = 'data-infinite-canvas-wheel-surface'

/** Layers over the canvas that keep their presses and their wheel. */
const BLOCKING_LAYERS =
  '[data-canvas-no-zoom], [data-canvas-nonmodal], [role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"]'
/** While one of these is open, nothing below it moves. */
const GLOBAL_BLOCKING_LAYERS = '[aria-modal="true"], dialog:modal'
/** Somebody is editing there: the text must not slip away. */
const WHEEL_EDITING_CONTROLS = ['input', 'textarea', 'select', '[contenteditable="true"]'].map((control) => `${control}:focus`).join(', ')
const SCROLLING = new Set(['auto', 'scroll', 'overlay'])

const LINE_PX = 16

export interface WheelRequest {
  target: Element | null
  isBlocked: boolean
  wheelSurfaceId: string
  deltaX: number
  deltaY: number
  isExplicitZoom: boolean
  isShiftHeld: boolean
}

/** Whether the canvas takes a wheel, rather than what lies under the pointer. */
export function shouldRouteWheelToCanvas(request: WheelRequest): boolean {
  const { target, deltaX, deltaY } = request
  if (request.isBlocked || !target) return false
  const surface = target.closest(`[${WHEEL_SURFACE}]`)
  if (surface?.getAttribute(WHEEL_SURFACE) !== request.wheelSurfaceId) return false
  if (target.closest(WHEEL_EDITING_CONTROLS)) return false
  if (request.isExplicitZoom) return true
  const isHorizontal = Math.abs(deltaX) > Math.abs(deltaY) || (request.isShiftHeld && deltaX === 0)
  return !hasScrollableWheelOwner(target, surface, isHorizontal ? 'x' : 'y')
}

/** Whether anything from the element up to the surface scrolls along that axis, at its end as well. */
function hasScrollableWheelOwner(target: Element, surface: Element, axis: 'x' | 'y'): boolean {
  for (let element: Element | null = target; element; element = element.parentElement) {
    const [content, frame] = axis === 'x' ? [element.scrollWidth, element.clientWidth] : [element.scrollHeight, element.clientHeight]
    if (content > frame + 1 && SCROLLING.has(getComputedStyle(element)[axis === 'x' ? 'overflowX' : 'overflowY'])) return true
    if (element === surface) return false
  }
  return false
}

/** The travel in pixels, whatever the wheel counts in. */
export function normalizeWheelDelta(
  { deltaX, deltaY, deltaMode }: Pick<WheelEvent, 'deltaX' | 'deltaY' | 'deltaMode'>,
  page: { width: number; height: number },
): { x: number; y: number } {
  if (deltaMode === WheelEvent.DOM_DELTA_LINE) return { x: deltaX * LINE_PX, y: deltaY * LINE_PX }
  if (deltaMode === WheelEvent.DOM_DELTA_PAGE) return { x: deltaX * page.width, y: deltaY * page.height }
  return { x: deltaX, y: deltaY }
}

export const isInBlockingLayer = (target: Element | null) => target?.closest(BLOCKING_LAYERS) != null

/** Looks through the whole page: too long for each event of a gesture. */
export const isPageBlocked = () => document.querySelector(GLOBAL_BLOCKING_LAYERS) !== null
