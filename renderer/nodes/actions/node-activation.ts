import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { resolveCanvasNodePrimaryAction } from '#schema/canvas/canvas-node-primary-action'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { resolveCanvasNodeMediaPreviewDetails } from '../../workbench/media-preview/media-preview-details'
import { readCanvasNodeMediaPreviewRect, type ScreenRect } from '../../workbench/media-preview/preview-rect'

export interface NodeActivation {
  /** What a double click does: opens a text or a preview, or goes to the node. */
  activateWindow: (windowId: string) => void
  /** One text at a time is open large. */
  changeTextEditorExpanded: (windowId: string, expanded: boolean) => void
}

export function createNodeActivation(editor: CanvasEditor): NodeActivation {
  const { get, set, documentRef } = editor

  function changeTextEditorExpanded(windowId: string, expanded: boolean) {
    if (expanded) set({ expandedTextWindowId: windowId })
    else if (get().expandedTextWindowId === windowId) set({ expandedTextWindowId: null })
  }

  return {
    changeTextEditorExpanded,
    activateWindow(windowId) {
      const window = documentRef.current.windows.find(({ id }) => id === windowId)
      if (!window) return
      const preview = resolveCanvasNodeMediaPreviewDetails(window)
      switch (resolveCanvasNodePrimaryAction(window.type, preview !== null)) {
        case 'open-text-editor':
          changeTextEditorExpanded(windowId, get().expandedTextWindowId !== windowId)
          break
        case 'open-image-preview':
        case 'open-video-preview':
          if (preview) set({ mediaPreview: { ...preview, anchorRect: getNodeScreenRect(editor, window), title: window.title, windowId } })
      }
      editor.handleWindowFocusAction(windowId, { preserveViewport: get().projectView === 'folder' })
    },
  }
}

/** Where a node is in the window, or would be if it were on the page. */
export function getNodeScreenRect({ documentRef }: CanvasEditor, { id, x, y, width, height }: CanvasWindow): ScreenRect {
  const { viewport } = documentRef.current
  const { zoom } = viewport
  const computed = { left: viewport.x + x * zoom, top: viewport.y + y * zoom, width: width * zoom, height: height * zoom }
  return readCanvasNodeMediaPreviewRect(id) ?? computed
}
