import type { CanvasBox, CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { clamp } from '#schema/record-reading'

// In screen pixels: what lies over the canvas around a focused node.
const TOP = 96
const BOTTOM = 32
const SIDES = 160
const PANEL_GAP = 16

/** Shows one node as large as is good to work with, and leaves room for its panel. */
export function focusCanvasViewport(window: CanvasBox, view: CanvasSize, panelHeight: number): CanvasViewport {
  const panel = panelHeight > 0 ? panelHeight + PANEL_GAP : 0
  const width = Math.max(360, view.width - SIDES)
  const height = Math.max(260, view.height - TOP - panel - BOTTOM)
  const zoom = clamp(Math.min(width / window.width, height / window.height), 0.55, 1.45)
  return {
    x: view.width / 2 - (window.x + window.width / 2) * zoom,
    y: TOP + height / 2 - (window.y + window.height / 2) * zoom,
    zoom,
  }
}
