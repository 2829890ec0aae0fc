import type { CanvasBox } from '#schema/canvas/canvas-bounds'

/** What stands over the canvas for long, and hides the nodes behind it. In screen pixels of the canvas's container. */
export function readCanvasCovers(container: Element): CanvasBox[] {
  const { left, top } = container.getBoundingClientRect()
  return [...document.querySelectorAll('[data-canvas-cover]')].map((cover) => {
    const { x, y, width, height } = cover.getBoundingClientRect()
    return { x: x - left, y: y - top, width, height }
  })
}
