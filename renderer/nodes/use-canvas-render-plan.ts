/*
 * Turns the state of the editor into the plan by which the canvas is drawn. It gathers the
 * document, the view and what the user is busy with, and resolves the last into windows and groups
 * that are pinned. During a focus transition the plan uses the viewport of that transition, asks
 * for summaries and limits the media.
 */
import { useMemo } from 'react'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { getSelectedGroupsForWindowIds } from '#interface-rules/layout/canvas-selection'
import { useEditorState } from '../workbench/editor/editor-context'
import type { EditorState } from '../workbench/editor/editor-state'
import { type CanvasRenderPlan, createCanvasRenderPlan, resolveCanvasRenderPlanViewport } from '../workbench/viewport/canvas-render-plan'

/**
 * Applies during a focus transition. At other times no limit is passed on.
 */
const MEDIA_DURING_HEAVY_MOVES = 24

/** How the open canvas is drawn now. */
export function useCanvasRenderPlan(): CanvasRenderPlan {
  const document = useEditorState((state) => state.document)
  const view = useEditorState(({ viewportSize, focusTransitionRenderViewport, focusTransitionLightweight }) => ({
    ...{ viewportSize, focusTransitionRenderViewport, focusTransitionLightweight },
  }))
  const pins = useEditorState(selectPins)
  // The plan is computed anew when one of the three inputs changes, and is otherwise the same
  // object.
  return useMemo(() => {
    const { windows, connections, groups } = document
    return createCanvasRenderPlan({
      ...{ windows, connections, groups },
      viewport: resolveCanvasRenderPlanViewport(document.viewport, view.focusTransitionRenderViewport),
      viewportSize: view.viewportSize,
      ...resolvePins(pins, document),
      selectedConnectionId: pins.selectedConnectionId,
      forceSummary: view.focusTransitionLightweight,
      maxMediaWindowCount: view.focusTransitionLightweight ? MEDIA_DURING_HEAVY_MOVES : undefined,
    })
  }, [document, view, pins])
}

/** What the user is busy with. */
const selectPins = (state: EditorState) => ({
  selectedWindowId: state.selectedWindowId,
  selectedWindowIds: state.selectedWindowIds,
  selectedGroupId: state.selectedGroupId,
  selectedConnectionId: state.selectedConnectionId,
  draggingGroupId: state.draggingGroupId,
  connectingFromWindowId: state.connectingFromWindowId,
  editingTextWindowId: state.editingTextWindowId,
})

/** Drawn wherever it is. */
function resolvePins(pins: ReturnType<typeof selectPins>, { groups }: CanvasDocument) {
  // A group that is selected or dragged brings all its windows along. Dragging counts on its own,
  // without a selection.
  const busyGroups = groups.filter(({ id }) => id === pins.selectedGroupId || id === pins.draggingGroupId)
  // Each of these ids is null while nothing of its kind is going on.
  const windowIds = [pins.selectedWindowId, pins.connectingFromWindowId, pins.editingTextWindowId].filter((id) => id !== null)
  // An id can occur twice, for example when the selected window is also being edited. Groups are
  // pinned through selected windows as well, but that alone does not pin their other windows.
  return {
    pinnedWindowIds: [...pins.selectedWindowIds, ...windowIds, ...busyGroups.flatMap((group) => group.windowIds)],
    pinnedGroupIds: [...getSelectedGroupsForWindowIds(groups, pins.selectedWindowIds), ...busyGroups].map(({ id }) => id),
  }
}
