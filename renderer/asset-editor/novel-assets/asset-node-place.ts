import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import { rectsIntersect } from '#interface-rules/layout/canvas-selection'
import { DEFAULT_GROUP_LAYOUT_GAP as GAP } from '#schema/canvas/layout/layout-gaps'
import { worldAssetNodeSize as CELL } from '#schema/canvas/node-sizes'

const COLUMNS = 5

/** The first free cell of a grid below the story. Its right side is for the script. */
export function findAssetNodePlace(story: CanvasBox, windows: readonly CanvasBox[]): CanvasPoint {
  for (let cell = 0; ; cell += 1) {
    const x = story.x + (cell % COLUMNS) * (CELL.width + GAP)
    const y = story.y + story.height + GAP + Math.floor(cell / COLUMNS) * (CELL.height + GAP)
    if (!windows.some((window) => rectsIntersect(window, { x, y, ...CELL }))) return { x, y }
  }
}
