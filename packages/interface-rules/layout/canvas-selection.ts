import { type CanvasBox, getBoundsForItems, rectsIntersect } from '#schema/canvas/canvas-bounds'
import type { CanvasGroup, CanvasWindow } from '#schema/canvas/canvas-document'

export { rectsIntersect }

type Group = Pick<CanvasGroup, 'windowIds'> & CanvasBox
type Window = Pick<CanvasWindow, 'id'> & CanvasBox

/** What a marquee selects: every member of the groups that it touches, then the nodes it touches that are in no group. */
export function getMarqueeSelectionWindowIds(groups: readonly Group[], windows: readonly Window[], rectangle: CanvasBox): string[] {
  const grouped = new Set(groups.flatMap((group) => group.windowIds))
  const members = groups.filter((group) => rectsIntersect(group, rectangle)).flatMap((group) => group.windowIds)
  const loose = windows.filter((window) => !grouped.has(window.id) && rectsIntersect(window, rectangle))
  return [...new Set([...members, ...loose.map((window) => window.id)])]
}

/** The groups whose members are all selected: they are shown and moved as groups. */
export function getSelectedGroupsForWindowIds<G extends Pick<CanvasGroup, 'windowIds'>>(
  groups: readonly G[],
  selectedWindowIds: Iterable<string>,
): G[] {
  const selected = new Set(selectedWindowIds)
  return groups.filter(({ windowIds }) => windowIds.length > 0 && windowIds.every((id) => selected.has(id)))
}

/** The box around a selection, in which whole groups count with their frames. */
export function getBoundsForWindowSelection(
  groups: readonly Group[],
  windows: readonly Window[],
  selectedWindowIds: Iterable<string>,
  padding = 0,
): CanvasBox | undefined {
  const selected = new Set(selectedWindowIds)
  const selectedGroups = getSelectedGroupsForWindowIds(groups, selected)
  for (const id of selectedGroups.flatMap((group) => group.windowIds)) selected.delete(id)
  return getBoundsForItems([...selectedGroups, ...windows.filter((window) => selected.has(window.id))], padding)
}
