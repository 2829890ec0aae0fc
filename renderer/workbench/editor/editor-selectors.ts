import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import type { CanvasGroup, CanvasWindow } from '#schema/canvas/canvas-document'
import { groupFramePadding } from '#schema/canvas/canvas-group-rules'
import { getBoundsForWindowSelection } from '#interface-rules/layout/canvas-selection'
import { isCanvasWindowVisibleInViewport } from '../viewport/is-canvas-window-visible-in-viewport'
import { type EditorState, isConnecting } from './editor-state'

// What follows from the editor's state, for `useEditorState` and for actions.

export function getSelectedWindow({ document, selectedWindowId }: EditorState): CanvasWindow | undefined {
  return document.windows.find(({ id }) => id === selectedWindowId)
}

export function getSelectedGroup({ document, selectedGroupId }: EditorState): CanvasGroup | undefined {
  return document.groups.find(({ id }) => id === selectedGroupId)
}

/** The nodes that an action on the selection is about. */
export function getSelectedWindowIds(state: EditorState): readonly string[] {
  const { selectedGroupId, selectedWindowId, selectedWindowIds } = state
  if (selectedGroupId) return getSelectedGroup(state)?.windowIds ?? []
  return selectedWindowIds.length > 0 || !selectedWindowId ? selectedWindowIds : [selectedWindowId]
}

/** The frame around several selected nodes. */
export function getLooseSelectionBounds({ document, selectedWindowIds }: EditorState): CanvasBox | undefined {
  if (selectedWindowIds.length === 0) return undefined
  return getBoundsForWindowSelection(document.groups, document.windows, selectedWindowIds, groupFramePadding)
}

/** What the panel with the actions for groups belongs to. */
export function getActiveGroupPanelBounds(state: EditorState): CanvasBox | undefined {
  return getSelectedGroup(state) ?? getLooseSelectionBounds(state)
}

/** The members of the group that is being dragged. */
export function getDraggingGroupWindowIds({ document, draggingGroupId }: EditorState): readonly string[] {
  return document.groups.find(({ id }) => id === draggingGroupId)?.windowIds ?? []
}

/** Where the connection leaves that is being drawn from a group. */
export function getGroupConnectionStartPoint({ document, connectingFromGroupId }: EditorState): CanvasPoint | undefined {
  const group = document.groups.find(({ id }) => id === connectingFromGroupId)
  return group && { x: group.x + group.width, y: group.y + group.height / 2 }
}

export function areAllNodesOutsideViewport({ document, viewportSize: { width, height } }: EditorState): boolean {
  const { windows, viewport } = document
  return windows.length > 0 && width > 0 && !windows.some((window) => isCanvasWindowVisibleInViewport(window, viewport, width, height))
}

/** The panels of the selected node make room for whatever the pointer or the view is doing. */
export function areNodePanelsHidden(state: EditorState): boolean {
  return Boolean(
    state.activeWindowGesture ||
      state.draggingGroupId ||
      state.looseSelectionDragging ||
      state.marqueeSelection ||
      state.focusTransitioning ||
      isConnecting(state),
  )
}

/** Of the selected group, or what is being dragged together. */
export const selectRaisedWindowIds = (state: EditorState): readonly string[] =>
  getSelectedGroup(state)?.windowIds ?? (state.looseSelectionDragging ? state.selectedWindowIds : [])
