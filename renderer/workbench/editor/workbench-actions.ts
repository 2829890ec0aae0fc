import type { CanvasPoint } from '#canvas/canvas-point'
import { selectOnlyWindow } from './editor-state'
import type { CanvasEditor } from './canvas-editor'

/** What the editor offers to everything that is built on it. */
export interface WorkbenchActions {
  /** From the window's pixels to world units; the origin while there is no canvas on the screen. */
  screenToWorld: (screenX: number, screenY: number) => CanvasPoint
  /** From the window's pixels to those of the canvas. */
  screenToCanvasPoint: (screenX: number, screenY: number) => CanvasPoint
  getViewportZoom: () => number

  selectWindow: (windowId: string) => void
  openWindowFromContextMenu: (windowId: string) => void
  /** Selects a node and, unless told not to, goes to it. */
  handleWindowFocusAction: (windowId: string, options?: { preserveViewport?: boolean }) => void
  focusGenerationTaskWindow: (windowId: string) => void
}

export function createWorkbenchActions(editor: CanvasEditor): WorkbenchActions {
  const { get, set, documentRef, containerRef } = editor

  function screenToCanvasPoint(screenX: number, screenY: number): CanvasPoint {
    const box = containerRef.current?.getBoundingClientRect()
    return box ? { x: screenX - box.left, y: screenY - box.top } : { x: 0, y: 0 }
  }

  function handleWindowFocusAction(windowId: string, { preserveViewport = false } = {}) {
    editor.selectWindow(windowId)
    editor.bringToFront(windowId)
    if (!preserveViewport) editor.focusWindow(windowId)
  }

  return {
    screenToCanvasPoint,
    screenToWorld(screenX, screenY) {
      if (!containerRef.current) return { x: 0, y: 0 }
      const point = screenToCanvasPoint(screenX, screenY)
      const { x, y, zoom } = documentRef.current.viewport
      return { x: (point.x - x) / zoom, y: (point.y - y) / zoom }
    },
    getViewportZoom: () => documentRef.current.viewport.zoom,

    selectWindow(windowId) {
      const { editingTextWindowId } = get()
      set({ ...selectOnlyWindow(windowId), editingTextWindowId: editingTextWindowId === windowId ? windowId : null })
    },
    openWindowFromContextMenu(windowId) {
      editor.selectWindow(windowId)
      editor.bringToFront(windowId)
    },
    handleWindowFocusAction,
    focusGenerationTaskWindow: (windowId) => handleWindowFocusAction(windowId),
  }
}
