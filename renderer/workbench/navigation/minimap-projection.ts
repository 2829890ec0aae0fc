import { type CanvasBox, type CanvasSize, getBoundsForItems } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { maxCanvasZoom, minCanvasZoom } from '#interface-rules/canvas/canvas-viewport'
import { clamp } from '#schema/record-reading'
import type { CanvasPoint } from '#canvas/canvas-point'
import { zoomViewportAt } from '#canvas/canvas-zoom'

export interface MinimapRect {
  left: number
  top: number
  width: number
  height: number
}

/** Maps the world to the minimap: (point − bounds' corner) × scale + offset. */
export interface MinimapProjection {
  /** What the map covers, in world units. */
  bounds: MinimapRect
  offsetX: number
  offsetY: number
  scale: number
}

/** Also tells where the visible part of the canvas is. */
export interface ViewportProjection extends MinimapProjection {
  viewportRect: MinimapRect
}

export interface MinimapNode extends CanvasBox {
  id: string
  type: string
}

export interface MinimapLayout extends ViewportProjection {
  nodeRects: readonly (MinimapRect & { id: string; type: string })[]
}

const MARGIN = 10
/** Of the longer side of what is shown. */
const WORLD_MARGIN = 0.04

type Resolver<Result> = (viewport: CanvasViewport, viewportSize: CanvasSize, minimapSize: CanvasSize, margin?: number) => Result

/** The map shows all nodes and the visible part of the canvas, however far apart they are. */
export function createCanvasMinimapProjectionResolver(nodes: readonly CanvasBox[]): Resolver<ViewportProjection> {
  const content = getBoundsForItems(nodes)
  return (viewport, viewportSize, minimapSize, margin = MARGIN) => {
    const visible = getViewportWorldBounds(viewport, viewportSize)
    const raw = getBoundsForItems(content ? [content, visible] : [visible])!
    const width = Math.max(1, raw.width)
    const height = Math.max(1, raw.height)
    const worldMargin = Math.max(width, height) * WORLD_MARGIN
    const bounds = {
      left: raw.x - worldMargin,
      top: raw.y - worldMargin,
      width: width + 2 * worldMargin,
      height: height + 2 * worldMargin,
    }
    const fit = Math.min(
      Math.max(1, minimapSize.width - 2 * margin) / bounds.width,
      Math.max(1, minimapSize.height - 2 * margin) / bounds.height,
    )
    const scale = Math.max(Number.EPSILON, fit)
    const projection = {
      bounds,
      scale,
      offsetX: (minimapSize.width - bounds.width * scale) / 2,
      offsetY: (minimapSize.height - bounds.height * scale) / 2,
    }
    return { ...projection, viewportRect: project(projection, visible) }
  }
}

/** The nodes keep their rectangles for as long as the map covers the same part of the world. */
export function createCanvasMinimapLayoutResolver(nodes: readonly MinimapNode[]): Resolver<MinimapLayout> {
  const resolveProjection = createCanvasMinimapProjectionResolver(nodes)
  let previous: MinimapLayout | undefined
  return (...view) => {
    const projection = resolveProjection(...view)
    const nodeRects =
      previous && isSameProjection(previous, projection)
        ? previous.nodeRects
        : nodes.map((node) => ({ id: node.id, type: node.type, ...project(projection, node) }))
    previous = { ...projection, nodeRects }
    return previous
  }
}

/** Carries what one projection has placed to where another places it: scale × point + (x, y). */
export function getCanvasMinimapProjectionTransform(from: MinimapProjection, to: MinimapProjection): CanvasPoint & { scale: number } {
  const scale = to.scale / from.scale
  return {
    x: to.offsetX - to.bounds.left * to.scale - (from.offsetX - from.bounds.left * from.scale) * scale,
    y: to.offsetY - to.bounds.top * to.scale - (from.offsetY - from.bounds.top * from.scale) * scale,
    scale,
  }
}

/** What is in the middle of the screen stays there. */
export function zoomCanvasViewportAtCenter(viewport: CanvasViewport, zoom: number, size: CanvasSize): CanvasViewport {
  return zoomViewportAt(viewport, clamp(zoom, minCanvasZoom, maxCanvasZoom), { x: size.width / 2, y: size.height / 2 })
}

/** Brings what lies under a point of the map to the middle of the screen. Points beside the map count as its edge. */
export function centerCanvasViewportFromMinimapPoint(
  { bounds, offsetX, offsetY, scale }: MinimapProjection,
  point: CanvasPoint,
  { zoom }: CanvasViewport,
  viewportSize: CanvasSize,
): CanvasViewport {
  const worldX = bounds.left + clamp((point.x - offsetX) / scale, 0, bounds.width)
  const worldY = bounds.top + clamp((point.y - offsetY) / scale, 0, bounds.height)
  return { x: viewportSize.width / 2 - worldX * zoom, y: viewportSize.height / 2 - worldY * zoom, zoom }
}

/** Where the map has the visible part of the canvas. */
export function projectCanvasViewport(projection: MinimapProjection, viewport: CanvasViewport, viewportSize: CanvasSize): MinimapRect {
  return project(projection, getViewportWorldBounds(viewport, viewportSize))
}

function getViewportWorldBounds({ x, y, zoom }: CanvasViewport, { width, height }: CanvasSize): CanvasBox {
  return { x: -x / zoom, y: -y / zoom, width: width / zoom, height: height / zoom }
}

function project({ bounds, offsetX, offsetY, scale }: MinimapProjection, { x, y, width, height }: CanvasBox): MinimapRect {
  return {
    left: offsetX + (x - bounds.left) * scale,
    top: offsetY + (y - bounds.top) * scale,
    width: width * scale,
    height: height * scale,
  }
}

function isSameProjection(one: MinimapProjection, other: MinimapProjection): boolean {
  const sides = ['left', 'top', 'width', 'height'] as const
  return (
    one.scale === other.scale &&
    one.offsetX === other.offsetX &&
    one.offsetY === other.offsetY &&
    sides.every((side) => one.bounds[side] === other.bounds[side])
  )
}
