import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { TOOLBAR_HEIGHT } from '../../workbench/viewport/focus-viewport'
import type { PanelHeights } from './panel-heights'

const GAP_BELOW_NODE = 16
/** The node's own bar and the gaps around it. The title between them grows with the canvas. */
const BAR_HEIGHT = 66
const TITLE_HEIGHT = 24
export const HEADER_HEIGHT = 64
/** How much of its node a panel may cover while there is room above. */
const MOST_COVERED = 0.8
/** Of the window's height. */
const MOST_HEIGHT = 0.42

interface PanelPlace {
  top: number
  /** Above the node the panel ends at its top. Below it begins there, or as much higher as it needs to keep inside the window. */
  isAbove: boolean
  maxHeight: number
}

/**
 * Below the node, or above it where a window of that height has too little room below, and more above. In screen pixels. A node may have
 * controls at its foot: those of a player, or the way to stop a run.
 */
export function placePanel(
  node: CanvasBox,
  { y, zoom }: Pick<CanvasViewport, 'y' | 'zoom'>,
  { wanted, least }: PanelHeights,
  windowHeight: number,
  hasControls = false,
): PanelPlace {
  const foot = windowHeight - TOOLBAR_HEIGHT
  const most = Math.min(foot - HEADER_HEIGHT, Math.max(least, windowHeight * MOST_HEIGHT))
  const nodeTop = y + node.y * zoom
  const below = nodeTop + node.height * zoom + GAP_BELOW_NODE
  const above = nodeTop - TITLE_HEIGHT * zoom - BAR_HEIGHT
  const roomAbove = above - HEADER_HEIGHT
  const roomBelow = foot - below + node.height * zoom * MOST_COVERED

  if (roomAbove >= least && roomBelow < Math.min(wanted, roomAbove))
    return { top: above, isAbove: true, maxHeight: Math.min(most, roomAbove) }
  // Over a foot with controls it moves only when it can't get any lower.
  const room = hasControls ? foot - below : roomBelow
  return { top: below, isAbove: false, maxHeight: Math.min(most, Math.max(least, room)) }
}
