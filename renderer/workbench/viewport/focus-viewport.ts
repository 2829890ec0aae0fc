import { zoomViewportAt } from '#canvas/canvas-zoom'
import { type CanvasBox, type CanvasSize, getBoundsForItems, rectsIntersect } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { fitCanvasViewportToWindows, fitInto, ROOM_ABOVE_NODE, toScreen } from '#interface-rules/canvas/canvas-viewport'
import { clamp } from '#schema/record-reading'

// In screen pixels: what lies over the canvas around a focused node.
const BOTTOM = 32
/** The header and the node's title, which is all where the assistant's panel leaves little room. */
const LOW_TOP = 88
const SIDES = 160
const PANEL_GAP = 16
const LEAST_HEIGHT = 260
/** The toolbar at the foot of the canvas, above which a node's panel stays. */
export const TOOLBAR_HEIGHT = 72
/** Until the panel is on the screen. */
export const NODE_BOTTOM_PANEL_HEIGHT = 172
/** With a line of the prompt and two rows of controls. */
export const LEAST_PANEL_HEIGHT = 216
/** Seen from further away, a node is one of many that are being looked at, and its panel stands where there is room. */
export const FAR_ZOOM = 0.5

/** The strip of the view in which a node has the header above it, and its panel below. */
export function getRoomForNode(viewHeight: number, panelHeight: number): { middle: number; height: number } {
  const below = panelHeight > 0 ? PANEL_GAP + panelHeight + TOOLBAR_HEIGHT : BOTTOM
  const room = viewHeight - ROOM_ABOVE_NODE - below
  if (panelHeight === 0 && room < LEAST_HEIGHT) {
    const height = Math.max(LEAST_HEIGHT / 2, viewHeight - LOW_TOP - PANEL_GAP)
    return { middle: LOW_TOP + height / 2, height }
  }
  const height = Math.max(LEAST_HEIGHT, room)
  return { middle: ROOM_ABOVE_NODE + height / 2, height }
}

/** Shows one node as large as is good to work with, and leaves room for its panel. */
export function focusCanvasViewport(window: CanvasBox, view: CanvasSize, panelHeight: number, mostZoom = Infinity): CanvasViewport {
  const width = Math.max(360, view.width - SIDES)
  const { middle, height } = getRoomForNode(view.height, panelHeight)
  const zoom = Math.min(mostZoom, clamp(Math.min(width / window.width, height / window.height), 0.55, 1.45))
  return {
    x: view.width / 2 - (window.x + window.width / 2) * zoom,
    y: middle - (window.y + window.height / 2) * zoom,
    zoom,
  }
}

/** Shows all the nodes, with room for a panel below them where that doesn't make them smaller, or where one is open. */
export function fitCanvasViewport(
  windows: readonly CanvasBox[],
  view: CanvasSize,
  now: CanvasViewport,
  covers: readonly CanvasBox[],
  selected: { node: CanvasBox; panelHeight: number } | undefined,
): CanvasViewport {
  const fitted = fitCanvasViewportToWindows(windows, view, now, covers)
  if (fitted.zoom < FAR_ZOOM) return fitted
  const room = PANEL_GAP + Math.max(LEAST_PANEL_HEIGHT, selected?.panelHeight ?? 0) + TOOLBAR_HEIGHT
  const withPanel = fitCanvasViewportToWindows(windows, view, now, covers, room)
  const isCovered = selected && fitted.y + (selected.node.y + selected.node.height) * fitted.zoom + room > view.height
  return isCovered || withPanel.zoom === fitted.zoom ? withPanel : fitted
}

/** Shows all the nodes above the assistant's panel. */
export function fitCanvasViewportAbovePanel(
  windows: readonly CanvasBox[],
  view: CanvasSize,
  now: CanvasViewport,
  panel: CanvasBox,
): CanvasViewport {
  const bounds = getBoundsForItems(windows)
  if (!bounds) return now
  const { middle, height } = getRoomForNode(panel.y, 0)
  return fitInto(bounds, { x: SIDES / 2, y: middle - height / 2, width: Math.max(1, view.width - SIDES), height })
}

/** Shows all the nodes, no larger than now. Nothing when they are wholly in view already. */
export function revealCanvasViewport(
  windows: readonly CanvasBox[],
  view: CanvasSize,
  now: CanvasViewport,
  covers: readonly CanvasBox[],
  panel: CanvasBox | undefined,
): CanvasViewport | undefined {
  const bounds = getBoundsForItems(windows)
  if (!bounds) return undefined
  const { x, y, width, height } = toScreen(bounds, now)
  const isInView = x >= 0 && y >= 0 && x + width <= view.width && y + height <= view.height
  if (isInView && !(panel && windows.some((node) => rectsIntersect(toScreen(node, now), panel)))) return undefined
  const fitted = panel ? fitCanvasViewportAbovePanel(windows, view, now, panel) : fitCanvasViewportToWindows(windows, view, now, covers)
  const place = toScreen(bounds, fitted)
  return zoomViewportAt(fitted, Math.min(fitted.zoom, now.zoom), { x: place.x + place.width / 2, y: place.y + place.height / 2 })
}
