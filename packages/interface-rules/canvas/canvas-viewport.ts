import { clamp, isRecord, toRecord } from '#schema/record-reading'
import { type CanvasBox, getBoundsForItems } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'

export const minCanvasZoom = 0.05
export const maxCanvasZoom = 4
/** In screen pixels. Beyond it browsers place elements imprecisely. */
export const maxCanvasOffset = 4_000_000

/** The room that a fitted canvas leaves free on both sides together, in screen pixels. */
const FIT_MARGIN = 180
const MAX_FIT_ZOOM = 1.4
const START: CanvasViewport = { x: 0, y: 0, zoom: 1 }

export function isValidCanvasViewport(value: unknown): value is CanvasViewport {
  return (
    isRecord(value) &&
    [value.x, value.y, value.zoom].every(Number.isFinite) &&
    Number(value.zoom) >= minCanvasZoom &&
    Number(value.zoom) <= maxCanvasZoom
  )
}

/** A viewport within the limits; what can't be read comes from the fallback. */
export function normalizeCanvasViewport(value: unknown, fallback: CanvasViewport): CanvasViewport {
  const { x, y, zoom } = toRecord(value)
  return {
    x: readFiniteNumber(x, fallback.x, -maxCanvasOffset, maxCanvasOffset, 0),
    y: readFiniteNumber(y, fallback.y, -maxCanvasOffset, maxCanvasOffset, 0),
    zoom: readFiniteNumber(zoom, fallback.zoom, minCanvasZoom, maxCanvasZoom, 1),
  }
}

/** Shows all the nodes in a view of that many screen pixels. */
export function fitCanvasViewportToWindows(
  windows: readonly CanvasBox[],
  view: { width: number; height: number },
  fallback: CanvasViewport,
): CanvasViewport {
  const bounds = getBoundsForItems(windows)
  const isUsable = bounds && Object.values(bounds).every(Number.isFinite) && view.width > 0 && view.height > 0
  if (!isUsable) return normalizeCanvasViewport(fallback, START)
  const width = Math.max(1, bounds.width)
  const height = Math.max(1, bounds.height)
  const fittingZoom = Math.min(Math.max(1, view.width - FIT_MARGIN) / width, Math.max(1, view.height - FIT_MARGIN) / height)
  const zoom = Math.min(MAX_FIT_ZOOM, Math.max(minCanvasZoom, fittingZoom))
  return {
    x: view.width / 2 - (bounds.x + width / 2) * zoom,
    y: view.height / 2 - (bounds.y + height / 2) * zoom,
    zoom,
  }
}

/** The number within its limits, else the fallback, else the default. */
function readFiniteNumber(value: unknown, fallback: unknown, minimum: number, maximum: number, otherwise: number): number {
  const usable = [value, fallback].find(Number.isFinite) ?? otherwise
  return clamp(Number(usable), minimum, maximum)
}
