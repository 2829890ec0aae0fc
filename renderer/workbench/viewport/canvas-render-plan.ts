import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasBox, CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasConnection, CanvasDocument, CanvasGroup, CanvasViewport, CanvasWindow } from '#schema/canvas/canvas-document'

const FULL_DETAIL_MIN_ZOOM = 0.35
const CONNECTION_INTERACTION_MIN_ZOOM = 0.2

// What lies this many screen pixels beyond the edge is drawn, too, so that a moving canvas comes in complete.
const SUMMARY_OVERSCAN_SCREEN_PIXELS = 300
const FULL_DETAIL_AUXILIARY_OVERSCAN_SCREEN_PIXELS = 180

/** Up to this many nodes are all drawn with what they hold, so that a long move of the canvas never shows an empty one. */
const FULLY_DRAWN_WINDOW_COUNT = 300

/** A smaller one, in screen pixels, shows nothing that can be made out. */
const MIN_FILLED_HEIGHT = 10

/**
 * With more nodes around the screen than this, drawing what they hold takes seconds, and only those of this height are worth it. When
 * these are still that many, they are drawn as they come into sight.
 */
const MANY_NEAR_WINDOWS = 600
const MIN_FILLED_HEIGHT_OF_MANY = 20

/** How far a connection's line may swing out beside its two ends, in world units. */
const MAX_CONNECTION_CURVATURE = 520

/** Cards are drawn with all they have, or as light summaries. */
export type CanvasRenderDetail = 'full' | 'summary'

/** In world units. */
export interface CanvasBounds {
  left: number
  top: number
  right: number
  bottom: number
}

export interface CanvasRenderPlanInput extends Pick<CanvasDocument, 'windows' | 'connections' | 'groups'> {
  viewport: CanvasViewport
  /** In screen pixels. */
  viewportSize: CanvasSize
  /** In full detail also outside the screen, as long as the canvas isn't drawn as a summary. */
  pinnedWindowIds?: Iterable<string>
  /** Drawn wherever they are. */
  pinnedGroupIds?: Iterable<string>
  selectedConnectionId?: string | null
  forceSummary?: boolean
  /** How many nodes may hold media; those in sight and nearest the middle come first. */
  maxMediaWindowCount?: number | undefined
  overscanScreenPixels?: number
}

/** Nodes are always drawn; the plan only says how. */
export interface CanvasRenderPlan {
  windows: readonly CanvasWindow[]
  connections: readonly CanvasConnection[]
  groups: readonly CanvasGroup[]
  fullDetailWindowIds: ReadonlySet<string>
  visibleWindowIds: ReadonlySet<string>
  /** The nodes within a screen's width of the screen. Of the others only the frame is drawn: thousands would take seconds. */
  nearWindowIds: ReadonlySet<string>
  /** Those of them that are drawn with what they hold. Seen from afar, thousands are a few pixels high, and only their frames count. */
  filledWindowIds: ReadonlySet<string>
  /** They are too many to be filled all at once. */
  fillsByTurns: boolean
  /** The nodes that may load and play media. */
  mediaWindowIds: ReadonlySet<string>
  detail: CanvasRenderDetail
}

/** Decides how much of a canvas is drawn. */
export function createCanvasRenderPlan(input: CanvasRenderPlanInput): CanvasRenderPlan {
  const { windows, viewport, viewportSize, selectedConnectionId, maxMediaWindowCount } = input
  const detail = input.forceSummary ? 'summary' : resolveCanvasRenderDetail(viewport.zoom)
  const isFull = detail === 'full'
  const margin = input.overscanScreenPixels ?? (isFull ? FULL_DETAIL_AUXILIARY_OVERSCAN_SCREEN_PIXELS : SUMMARY_OVERSCAN_SCREEN_PIXELS)
  const drawnArea = getVisibleWorldBounds(viewport, viewportSize, margin)
  const visibleArea = getVisibleWorldBounds(viewport, viewportSize, 0)
  const nearArea = getVisibleWorldBounds(viewport, viewportSize, Math.max(viewportSize.width, viewportSize.height))
  const center = getViewportWorldCenter(viewport, viewportSize)

  const pinnedWindowIds = new Set(input.pinnedWindowIds)
  const drawsAll = windows.length <= FULLY_DRAWN_WINDOW_COUNT
  const visibleWindowIds = new Set<string>()
  const nearWindowIds = new Set<string>()
  const candidates: MediaCandidate[] = []
  for (const window of windows) {
    const bounds = toBounds(window)
    const isVisible = intersectsBounds(bounds, visibleArea)
    if (isVisible) visibleWindowIds.add(window.id)
    if (drawsAll || pinnedWindowIds.has(window.id) || intersectsBounds(bounds, nearArea)) nearWindowIds.add(window.id)
    if (intersectsBounds(bounds, drawnArea)) candidates.push({ id: window.id, isVisible, distance: squaredDistance(bounds, center) })
  }

  const minFilledHeight = nearWindowIds.size > MANY_NEAR_WINDOWS ? MIN_FILLED_HEIGHT_OF_MANY : MIN_FILLED_HEIGHT
  const isFilled = ({ id, height }: CanvasWindow) => drawsAll || pinnedWindowIds.has(id) || height * viewport.zoom >= minFilledHeight
  const fillable = windows.filter((window) => nearWindowIds.has(window.id) && isFilled(window))
  const isDue = (window: CanvasWindow) => pinnedWindowIds.has(window.id) || intersectsBounds(toBounds(window), drawnArea)
  const filled = fillable.length > MANY_NEAR_WINDOWS ? fillable.filter(isDue) : fillable
  const filledWindowIds = new Set(filled.map(({ id }) => id))

  const pinnedGroupIds = new Set(input.pinnedGroupIds)
  const windowsById = new Map(windows.map((window) => [window.id, window]))
  return {
    windows,
    connections: input.connections.filter(({ id, fromWindowId, toWindowId }) => {
      if (id === selectedConnectionId) return true
      const [start, end] = [windowsById.get(fromWindowId), windowsById.get(toWindowId)]
      return Boolean(start && end && intersectsBounds(getConnectionBounds(start, end), drawnArea))
    }),
    groups: input.groups.filter((group) => pinnedGroupIds.has(group.id) || intersectsBounds(toBounds(group), drawnArea)),
    fullDetailWindowIds: new Set(
      isFull ? windows.map(({ id }) => id).filter((id) => visibleWindowIds.has(id) || pinnedWindowIds.has(id)) : [],
    ),
    visibleWindowIds,
    nearWindowIds,
    filledWindowIds,
    fillsByTurns: !drawsAll,
    mediaWindowIds: new Set(chooseMedia(candidates, maxMediaWindowCount).map(({ id }) => id)),
    detail,
  }
}

/** While the view travels to a node, the plan is that of the place where it set out. */
export function resolveCanvasRenderPlanViewport(committed: CanvasViewport, travelling: CanvasViewport | null): CanvasViewport {
  return travelling ?? committed
}

function resolveCanvasRenderDetail(zoom: number): CanvasRenderDetail {
  return zoom >= FULL_DETAIL_MIN_ZOOM ? 'full' : 'summary'
}

export function isCanvasConnectionInteractionEnabled(zoom: number): boolean {
  return zoom >= CONNECTION_INTERACTION_MIN_ZOOM
}

export function resolveCanvasWindowRenderDetail(node: { editing: boolean; plannedFullDetail: boolean }): CanvasRenderDetail {
  return node.editing || node.plannedFullDetail ? 'full' : 'summary'
}

/** Whether a node offers its resize handle. */
export function shouldRenderCanvasWindowControls(node: { selected: boolean; renderDetail: CanvasRenderDetail }): boolean {
  return node.selected || node.renderDetail === 'full'
}

/** Whether a node offers its ports. The anchor is where the connection that is being drawn begins or ends. */
export function shouldRenderCanvasConnectionControls(node: {
  selected: boolean
  visible: boolean
  interactionsEnabled: boolean
  isConnectionAnchor: boolean
}): boolean {
  return node.isConnectionAnchor || node.selected || (node.visible && node.interactionsEnabled)
}

/** By node id. */
export function countCanvasInputConnections(connections: readonly Pick<CanvasConnection, 'toWindowId'>[]): Map<string, number> {
  const counts = new Map<string, number>()
  for (const { toWindowId } of connections) counts.set(toWindowId, (counts.get(toWindowId) ?? 0) + 1)
  return counts
}

export function getVisibleWorldBounds(
  { x, y, zoom }: CanvasViewport,
  { width, height }: CanvasSize,
  overscan = SUMMARY_OVERSCAN_SCREEN_PIXELS,
): CanvasBounds {
  const scale = Math.max(zoom, 0.01)
  return {
    left: (-x - overscan) / scale,
    top: (-y - overscan) / scale,
    right: (width - x + overscan) / scale,
    bottom: (height - y + overscan) / scale,
  }
}

export function getViewportWorldCenter({ x, y, zoom }: CanvasViewport, { width, height }: CanvasSize): CanvasPoint {
  return { x: (width / 2 - x) / zoom, y: (height / 2 - y) / zoom }
}

/** Around the line from the start's right edge to the end's left edge. */
export function getConnectionBounds(start: CanvasBox, end: CanvasBox): CanvasBounds {
  const xs = [start.x + start.width, end.x]
  const ys = [start.y + start.height / 2, end.y + end.height / 2]
  return {
    left: Math.min(...xs) - MAX_CONNECTION_CURVATURE,
    top: Math.min(...ys),
    right: Math.max(...xs) + MAX_CONNECTION_CURVATURE,
    bottom: Math.max(...ys),
  }
}

/** Bounds that only touch don't intersect. */
function intersectsBounds(subject: CanvasBounds, area: CanvasBounds): boolean {
  return subject.right > area.left && subject.bottom > area.top && subject.left < area.right && subject.top < area.bottom
}

interface MediaCandidate {
  id: string
  isVisible: boolean
  distance: number
}

function chooseMedia(candidates: readonly MediaCandidate[], limit: number | undefined): readonly MediaCandidate[] {
  if (limit === undefined) return candidates
  const byUse = (first: MediaCandidate, second: MediaCandidate) =>
    Number(second.isVisible) - Number(first.isVisible) || first.distance - second.distance
  return candidates.toSorted(byUse).slice(0, limit)
}

function toBounds({ x, y, width, height }: CanvasBox): CanvasBounds {
  return { left: x, top: y, right: x + width, bottom: y + height }
}

function squaredDistance({ left, top, right, bottom }: CanvasBounds, { x, y }: CanvasPoint): number {
  return ((left + right) / 2 - x) ** 2 + ((top + bottom) / 2 - y) ** 2
}
