import { clamp } from '../../record-reading'
import type { CanvasBox } from '../canvas-bounds'
import type { CanvasGroup, CanvasWindow } from '../canvas-document'
import { getBoundsForWindows, groupFramePadding } from '../canvas-group-rules'
import { indexWindows } from '../canvas-index'
import type { CanvasPosition } from './arrange-boxes'
import { groupInnerPadding } from './layout-gaps'

/** The frame that fits those members of a group that exist. */
export function fitGroupFrame(windows: readonly CanvasWindow[], memberIds: readonly string[]): CanvasBox | undefined {
  const byId = indexWindows(windows)
  return getBoundsForWindows(
    memberIds.flatMap((id) => byId.get(id) ?? []),
    groupFramePadding,
  )
}

/** After a node has taken another size, the frames of its groups fit their members again. */
export function recalculateGroupBoundsForWindowResize(
  groups: readonly CanvasGroup[],
  windows: readonly CanvasWindow[],
  windowId: string,
  updatedAt: string,
): CanvasGroup[] {
  return groups.map((group) => {
    const frame = group.windowIds.includes(windowId) ? fitGroupFrame(windows, group.windowIds) : undefined
    return frame ? { ...group, ...frame, updatedAt } : group
  })
}

/** Keeps a dragged member inside its group. One that is too large stays at the top-left corner. */
export function clampWindowPositionToGroup(window: CanvasBox, position: CanvasPosition, group: CanvasBox): CanvasPosition {
  const clampAxis = (value: number, start: number, length: number, size: number) => {
    const lowest = start + groupInnerPadding
    return clamp(value, lowest, Math.max(lowest, start + length - groupInnerPadding - size))
  }
  return {
    x: clampAxis(position.x, group.x, group.width, window.width),
    y: clampAxis(position.y, group.y, group.height, window.height),
  }
}
