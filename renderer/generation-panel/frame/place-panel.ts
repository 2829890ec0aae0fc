import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { TOOLBAR_HEIGHT } from '../../workbench/viewport/focus-viewport'

const GAP_BELOW_NODE = 16
/** The node's own bar and the gaps around it. The title between them grows with the canvas. */
const BAR_HEIGHT = 66
const TITLE_HEIGHT = 24
export const HEADER_HEIGHT = 64
/** How much of its node a panel may cover. */
const MOST_COVERED = 0.8

interface PanelPlace {
  top: number
  /** Above the node the panel ends at its top, and below it begins there. */
  isAbove: boolean
  /** How far it may move up over its node to keep inside the window. */
  mostLift: number
}

/** Below the node, or above it where it would leave a window of that height at the foot. In screen pixels. */
export function placePanel(
  node: CanvasBox,
  { y, zoom }: Pick<CanvasViewport, 'y' | 'zoom'>,
  height: number,
  windowHeight: number,
): PanelPlace {
  const nodeTop = y + node.y * zoom
  const below = nodeTop + node.height * zoom + GAP_BELOW_NODE
  const above = nodeTop - TITLE_HEIGHT * zoom - BAR_HEIGHT
  const mostLift = node.height * zoom * MOST_COVERED
  const isAbove = below - mostLift + height > windowHeight - TOOLBAR_HEIGHT && above - height >= HEADER_HEIGHT
  return { top: isAbove ? above : below, isAbove, mostLift }
}
