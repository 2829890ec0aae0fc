import type { CanvasBox, CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasPoint } from './canvas-point'
import type { ResizeConstraint } from './constrain-resize-size'
import { type ResizeCorner, resizeWindow } from './resize-window'

export type WindowGestureKind = 'drag' | 'resize'

export interface WindowGestureOwner {
  window: CanvasBox & { id: string }
  resizeConstraint: ResizeConstraint
  getZoom: () => number
  onMove: (id: string, position: CanvasPoint) => void
  onResize: (id: string, size: CanvasSize, position: CanvasPoint) => void
  onGestureStart?: ((id: string, kind: WindowGestureKind) => void) | undefined
  onGestureEnd?: ((id: string, kind: WindowGestureKind) => void) | undefined
}

interface Press {
  kind: WindowGestureKind
  id: string
  corner: ResizeCorner
  at: CanvasPoint
  /** The node's box at the press: steps are counted from there, so that none of them adds up. */
  box: CanvasBox
}

/** Drags or resizes one node with the mouse, from a press to the release, wherever that happens. */
export class WindowGesture {
  readonly #read: () => WindowGestureOwner
  readonly #onChange: (kind: WindowGestureKind | undefined) => void
  #press: Press | undefined

  constructor(read: () => WindowGestureOwner, onChange: (kind: WindowGestureKind | undefined) => void) {
    this.#read = read
    this.#onChange = onChange
  }

  start(kind: WindowGestureKind, event: MouseEvent, corner: ResizeCorner = 'bottom-right') {
    if (this.#press) return
    const { window: node, onGestureStart } = this.#read()
    const { id, x, y, width, height } = node
    this.#press = { kind, id, corner, at: { x: event.clientX, y: event.clientY }, box: { x, y, width, height } }
    window.addEventListener('mousemove', this.#follow)
    window.addEventListener('mouseup', this.#release)
    this.#onChange(kind)
    onGestureStart?.(id, kind)
  }

  /** Ends what is under way, as a release does. */
  end() {
    const press = this.#press
    if (!press) return
    this.#press = undefined
    window.removeEventListener('mousemove', this.#follow)
    window.removeEventListener('mouseup', this.#release)
    this.#read().onGestureEnd?.(press.id, press.kind)
  }

  readonly #release = () => {
    this.end()
    this.#onChange(undefined)
  }

  readonly #follow = (event: MouseEvent) => {
    const press = this.#press
    if (!press) return
    // The button was released where nobody could tell, such as in another program.
    if (event.buttons === 0) return this.#release()
    const { getZoom, resizeConstraint, onMove, onResize } = this.#read()
    const zoom = getZoom()
    const travel = { x: (event.clientX - press.at.x) / zoom, y: (event.clientY - press.at.y) / zoom }
    if (press.kind === 'drag') return onMove(press.id, { x: press.box.x + travel.x, y: press.box.y + travel.y })
    const { x, y, width, height } = resizeWindow(press.box, press.corner, travel, resizeConstraint)
    onResize(press.id, { width, height }, { x, y })
  }
}
