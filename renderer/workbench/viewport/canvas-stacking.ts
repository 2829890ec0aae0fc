import type { CanvasDocument } from '#schema/canvas/canvas-document'

/** How the canvas is stacked while something on it is raised above everything else. */
export interface CanvasStacking {
  /** Of the outlines of groups, in the order of the document. */
  groupZIndexes: ReadonlyMap<string, number>
  /** Of the raised group's ground, below its nodes. */
  backdropZIndex: number
  raisedWindowZIndexes: ReadonlyMap<string, number>
  /** Of the raised group's outline, above its nodes. */
  activeOutlineZIndex: number
}

/** The raised nodes keep their order among each other. */
export function resolveCanvasStacking(
  { windows, groups }: Pick<CanvasDocument, 'windows' | 'groups'>,
  raisedWindowIds: readonly string[],
): CanvasStacking {
  const ground = windows.reduce((top, { zIndex }) => Math.max(top, zIndex), 0) + 1
  const backdropZIndex = ground + groups.length
  const wanted = new Set(raisedWindowIds)
  const raised = wanted.size > 0 ? windows.filter(({ id }) => wanted.has(id)).toSorted((first, second) => first.zIndex - second.zIndex) : []
  return {
    groupZIndexes: new Map(groups.map(({ id }, index) => [id, ground + index])),
    backdropZIndex,
    raisedWindowZIndexes: new Map(raised.map(({ id }, index) => [id, backdropZIndex + 1 + index])),
    activeOutlineZIndex: backdropZIndex + 1 + raised.length,
  }
}
