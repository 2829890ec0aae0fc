import { clamp } from '../record-reading'
import type { CanvasSize } from './canvas-bounds'

/** How large media of that many pixels shows on the canvas, measured along the short edge. A 720p clip keeps the default size of its node. */
const shortEdgeStops = [
  { source: 180, display: 180 },
  { source: 720, display: 320 },
  { source: 1440, display: 400 },
  { source: 2880, display: 480 },
] as const
const imageMinLongEdge = 240
const videoMinLongEdge = 320
const maxLongEdge = 960
/** No picture is that long, and larger numbers leave a node without a size. */
const LONGEST_PIXELS = 1e9

/** The size of a node that shows an image or video of that many pixels; nothing without usable dimensions. */
export function getCanvasMediaDisplaySize(width: unknown, height: unknown, kind: 'image' | 'video'): CanvasSize | undefined {
  if (!isPositiveDimension(width) || !isPositiveDimension(height)) return undefined
  const aspect = width / height
  const shortEdge = interpolateDisplayShortEdge(Math.min(width, height))
  const size = aspect >= 1 ? { width: shortEdge * aspect, height: shortEdge } : { width: shortEdge, height: shortEdge / aspect }
  return round(boundLongEdge(size, kind === 'video' ? videoMinLongEdge : imageMinLongEdge, maxLongEdge))
}

function interpolateDisplayShortEdge(source: number): number {
  const upper = shortEdgeStops.findIndex((stop) => stop.source >= source)
  const above = shortEdgeStops[upper]
  const below = shortEdgeStops[upper - 1]
  if (!above) return shortEdgeStops.at(-1)!.display
  if (!below) return above.display
  return below.display + ((above.display - below.display) * (source - below.source)) / (above.source - below.source)
}

function boundLongEdge(size: CanvasSize, minimum: number, maximum: number): CanvasSize {
  const longEdge = Math.max(size.width, size.height)
  const target = clamp(longEdge, minimum, maximum)
  return target === longEdge ? size : { width: (size.width * target) / longEdge, height: (size.height * target) / longEdge }
}

/** Keeps the area of a node while it takes another shape; `aspectRatio` is width ÷ height. */
export function fitSizeToAspectRatio(width: number, height: number, aspectRatio: number, minimum: CanvasSize): CanvasSize {
  const aspect = Number.isFinite(aspectRatio) && aspectRatio > 0 ? aspectRatio : 1
  const area = Math.max(minimum.width * minimum.height, width * height)
  const size = { width: Math.sqrt(area * aspect), height: Math.sqrt(area / aspect) }
  if (size.width < minimum.width) Object.assign(size, { width: minimum.width, height: minimum.width / aspect })
  if (size.height < minimum.height) Object.assign(size, { width: minimum.height * aspect, height: minimum.height })
  return round(size)
}

function isPositiveDimension(value: unknown): value is number {
  return typeof value === 'number' && value > 0 && value <= LONGEST_PIXELS
}

function round({ width, height }: CanvasSize): CanvasSize {
  return { width: Math.max(1, Math.round(width)), height: Math.max(1, Math.round(height)) }
}
