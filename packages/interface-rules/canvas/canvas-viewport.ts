import { clamp, isRecord, toRecord } from '#schema/record-reading'
import { type CanvasBox, type CanvasSize, getBoundsForItems } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { rectsIntersect } from '../layout/canvas-selection'

export const minCanvasZoom = 0.05
export const maxCanvasZoom = 4
/** In screen pixels. Beyond it browsers place elements imprecisely. */
export const maxCanvasOffset = 4_000_000

/** What lies above a node that is looked at: the header, the node's own bar and its title. In screen pixels. */
export const ROOM_ABOVE_NODE = 144
/** What a fitted canvas leaves free on each other side. */
const FIT_MARGIN = 90
const MAX_FIT_ZOOM = 1.4
/** Between a node and what covers the canvas beside it, and the least room beside that which is worth using. */
const COVER_GAP = 16
const LEAST_ROOM = 200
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

/** Shows all the nodes in a view of that many screen pixels, and none behind what covers a part of it. `below` stays free at the foot. */
export function fitCanvasViewportToWindows(
  windows: readonly CanvasBox[],
  view: CanvasSize,
  fallback: CanvasViewport,
  covers: readonly CanvasBox[] = [],
  below: number = FIT_MARGIN,
): CanvasViewport {
  const bounds = getBoundsForItems(windows)
  const isUsable = bounds && Object.values(bounds).every(Number.isFinite) && view.width > 0 && view.height > 0
  if (!isUsable) return normalizeCanvasViewport(fallback, START)
  const whole = {
    ...{ x: FIT_MARGIN, y: ROOM_ABOVE_NODE },
    width: Math.max(1, view.width - 2 * FIT_MARGIN),
    height: Math.max(1, view.height - ROOM_ABOVE_NODE - below),
  }
  const isClear = (viewport: CanvasViewport) =>
    !windows.some((node) => covers.some((cover) => rectsIntersect(toScreen(node, viewport), cover)))
  const fitted = fitInto(bounds, whole)
  if (isClear(fitted)) return fitted
  const fits = covers.reduce((rooms, cover) => rooms.flatMap((room) => cutOut(room, cover)), [whole]).map((room) => fitInto(bounds, room))
  return fits.toSorted((first, second) => second.zoom - first.zoom)[0] ?? fitted
}

/** In the middle of that part of the screen. */
export function fitInto(bounds: CanvasBox, room: CanvasBox): CanvasViewport {
  const width = Math.max(1, bounds.width)
  const height = Math.max(1, bounds.height)
  const zoom = Math.min(MAX_FIT_ZOOM, Math.max(minCanvasZoom, Math.min(room.width / width, room.height / height)))
  return {
    x: room.x + room.width / 2 - (bounds.x + width / 2) * zoom,
    y: room.y + room.height / 2 - (bounds.y + height / 2) * zoom,
    zoom,
  }
}

/** The node's box on the screen. */
export function toScreen({ x, y, width, height }: CanvasBox, viewport: CanvasViewport): CanvasBox {
  const { zoom } = viewport
  return { x: viewport.x + x * zoom, y: viewport.y + y * zoom, width: width * zoom, height: height * zoom }
}

/** What the room has left on each side of a cover. */
function cutOut(room: CanvasBox, cover: CanvasBox): CanvasBox[] {
  if (!rectsIntersect(room, cover)) return [room]
  const [right, bottom] = [room.x + room.width, room.y + room.height]
  const [afterX, afterY] = [cover.x + cover.width + COVER_GAP, cover.y + cover.height + COVER_GAP]
  const sides = [
    { ...room, width: cover.x - COVER_GAP - room.x },
    { ...room, x: afterX, width: right - afterX },
    { ...room, height: cover.y - COVER_GAP - room.y },
    { ...room, y: afterY, height: bottom - afterY },
  ]
  return sides.filter(({ width, height }) => width > LEAST_ROOM && height > LEAST_ROOM)
}

/** The number within its limits, else the fallback, else the default. */
function readFiniteNumber(value: unknown, fallback: unknown, minimum: number, maximum: number, otherwise: number): number {
  const usable = [value, fallback].find(Number.isFinite) ?? otherwise
  return clamp(Number(usable), minimum, maximum)
}
