import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasDocument, CanvasGroup, CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import { getSelectedGroupsForWindowIds } from '#interface-rules/layout/canvas-selection'
import type { EditorState } from '../editor/editor-state'

/** Several selected nodes. Groups that are selected whole stay together, whatever is done with them. */
export interface CanvasCollection {
  /** All that exist, in the order of the selection. */
  windows: CanvasWindow[]
  groups: CanvasGroup[]
  /** Those in none of the groups. */
  looseWindows: CanvasWindow[]
}

export function readSelectedCollection({ document, selectedWindowIds }: Pick<EditorState, 'document' | 'selectedWindowIds'>) {
  const byId = indexWindows(document.windows)
  const windows = selectedWindowIds.flatMap((id) => byId.get(id) ?? [])
  const groups = getSelectedGroupsForWindowIds(document.groups, selectedWindowIds)
  const grouped = new Set(groups.flatMap(({ windowIds }) => windowIds))
  return { windows, groups, looseWindows: windows.filter(({ id }) => !grouped.has(id)) } satisfies CanvasCollection
}

/** Whether there is more than one thing to put together or in order. A single group is one thing. */
export function hasSeveralItems({ windows, groups, looseWindows }: CanvasCollection): boolean {
  return windows.length > 1 && groups.length + looseWindows.length > 1
}

/** Takes nodes and groups to other places, by their ids. */
export function placeItems(document: CanvasDocument, places: ReadonlyMap<string, CanvasPoint>): CanvasDocument {
  const updatedAt = new Date().toISOString()
  return {
    ...document,
    windows: document.windows.map((window) => (places.has(window.id) ? { ...window, ...places.get(window.id) } : window)),
    groups: document.groups.map((group) => (places.has(group.id) ? { ...group, ...places.get(group.id), updatedAt } : group)),
  }
}
