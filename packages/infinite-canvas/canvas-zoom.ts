import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { maxCanvasZoom, minCanvasZoom } from '#interface-rules/canvas/canvas-viewport'
import type { CanvasPoint } from './canvas-point'

const clampZoom = (zoom: number) => Math.min(maxCanvasZoom, Math.max(minCanvasZoom, zoom))

/** Zooms by a relative step: i and −i undo each other. */
export function applyWheelZoomIntent(zoom: number, intent: number): number {
  const current = Number.isFinite(zoom) ? clampZoom(zoom) : 1
  if (!Number.isFinite(intent)) return current
  return clampZoom(intent >= 0 ? current * (1 + intent) : current / (1 - intent))
}

/** What lies under the anchor, in pixels from the surface's corner, stays there. */
export function zoomViewportAt(viewport: CanvasViewport, zoom: number, anchor: CanvasPoint): CanvasViewport {
  const ratio = zoom / viewport.zoom
  return { x: anchor.x - (anchor.x - viewport.x) * ratio, y: anchor.y - (anchor.y - viewport.y) * ratio, zoom }
}

export function isSameViewport(first: CanvasViewport, second: CanvasViewport): boolean {
  return first.x === second.x && first.y === second.y && first.zoom === second.zoom
}
