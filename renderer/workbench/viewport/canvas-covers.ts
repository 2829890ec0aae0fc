import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import { NONMODAL_PANEL } from '../clipboard/is-canvas-editable-event'

/** What stands over the canvas for long, and hides the nodes behind it. In screen pixels of the canvas's container. */
export function readCanvasCovers(container: Element): CanvasBox[] {
  return [...document.querySelectorAll('[data-canvas-cover]')].map((cover) => readBox(cover, container))
}

/** In screen pixels. An enlarged panel leaves less, and the canvas is shown as without it. */
const LEAST_ROOM_ABOVE_PANEL = 200

/** While it is open in the lower part of the window, and leaves the upper one for nodes. */
export function readAssistantPanel(container: Element): CanvasBox | undefined {
  const panel = document.querySelector(NONMODAL_PANEL)
  const box = panel && readBox(panel, container)
  return box && box.y >= LEAST_ROOM_ABOVE_PANEL ? box : undefined
}

function readBox(element: Element, container: Element): CanvasBox {
  const { left, top } = container.getBoundingClientRect()
  const { x, y, width, height } = element.getBoundingClientRect()
  return { x: x - left, y: y - top, width, height }
}
