import type { PointerEvent } from 'react'
import type { CanvasGroup } from '#schema/canvas/canvas-document'
import { ignoredCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { getTopZIndex } from '../node-actions/new-node'
import type { CanvasEditor } from '../editor/canvas-editor'
import { isConnecting, NO_CONNECTION_DRAFT, NOTHING_SELECTED, selectOnlyWindow } from '../editor/editor-state'
import { toDisplayedWorld } from './displayed-viewport'
import { createMarqueeActions, type MarqueeActions } from './marquee-actions'

/** Selects on the canvas, and answers the pointer where no node is. */
export interface CanvasSelectionActions extends MarqueeActions {
  /** Also gives up a connection that is being drawn. */
  deselectCanvas: () => void
  /** Selects the group instead when the nodes are exactly its members, unless told not to. */
  selectWindowsByIds: (windowIds: readonly string[], options?: { selectMatchingGroup?: boolean }) => void
  bringToFront: (windowId: string) => void
  handlePointerMove: (event: Pick<PointerEvent, 'clientX' | 'clientY'>) => void
}

export function createCanvasSelectionActions(editor: CanvasEditor): CanvasSelectionActions {
  const { get, set, documentRef } = editor

  function deselectCanvas() {
    set({ ...NOTHING_SELECTED, ...NO_CONNECTION_DRAFT, editingTextWindowId: null })
  }

  return {
    ...createMarqueeActions(editor),
    deselectCanvas,
    selectWindowsByIds(windowIds, { selectMatchingGroup = true } = {}) {
      const [first] = windowIds
      if (!first) {
        deselectCanvas()
        return
      }
      const group = selectMatchingGroup && findGroupByWindowIds(documentRef.current.groups, windowIds)
      if (group) set({ ...NOTHING_SELECTED, selectedGroupId: group.id, editingTextWindowId: null })
      else if (windowIds.length === 1) set({ ...selectOnlyWindow(first), editingTextWindowId: null })
      else set({ ...NOTHING_SELECTED, selectedWindowIds: windowIds, editingTextWindowId: null })
    },

    bringToFront(windowId) {
      const top = getTopZIndex(documentRef.current.windows)
      const raise = ignoredCanvasHistoryCommit('selection.bring-to-front')
      editor.updateWindow(windowId, (window) => (window.zIndex === top ? window : { ...window, zIndex: top + 1 }), raise)
    },

    handlePointerMove(event) {
      // A connection that was released on empty canvas ends at the menu that asks what it should lead to.
      if (!isConnecting(get()) || document.querySelector('[data-canvas-context-menu]')) return
      set({ connectionDraftPoint: toDisplayedWorld(editor, event.clientX, event.clientY) })
    },
  }
}

/** The group that has exactly these members. */
function findGroupByWindowIds(groups: readonly CanvasGroup[], windowIds: readonly string[]): CanvasGroup | undefined {
  const wanted = new Set(windowIds)
  return groups.find((group) => new Set(group.windowIds).size === wanted.size && group.windowIds.every((id) => wanted.has(id)))
}
