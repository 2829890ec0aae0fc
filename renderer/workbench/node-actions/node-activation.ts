import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { resolveCanvasNodePrimaryAction } from '#interface-rules/canvas/canvas-node-primary-action'
import type { CanvasEditor } from '../editor/canvas-editor'
import { resolveCanvasNodeMediaPreviewDetails } from '../media-preview/media-preview-details'
import { readCanvasNodeMediaPreviewRect, type ScreenRect } from '../media-preview/preview-rect'
import { compositionDialogSlot, directorStageSlot, scriptDialogSlot } from '../features/workbench-slots'

export interface NodeActivation {
  /** What a double click does: opens a text, a preview or the node's own editor, or goes to the node. */
  activateWindow: (windowId: string) => void
  /** One text at a time is open large. */
  changeTextEditorExpanded: (windowId: string, expanded: boolean) => void
}

const WORKSPACE_SLOTS: Record<string, Pick<typeof compositionDialogSlot, 'of'>> = {
  script: scriptDialogSlot,
  composition: compositionDialogSlot,
  'director-stage': directorStageSlot,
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
      const action = resolveCanvasNodePrimaryAction(window.type, preview !== null)
      switch (action) {
        case 'open-text-editor':
          changeTextEditorExpanded(windowId, get().expandedTextWindowId !== windowId)
          break
        case 'open-workspace':
          WORKSPACE_SLOTS[window.type]?.of(editor)?.(windowId)
          break
        case 'open-image-preview':
        case 'open-video-preview':
          if (preview) set({ mediaPreview: { ...preview, anchorRect: getNodeScreenRect(editor, window), title: window.title, windowId } })
      }
      // Whoever closes what has opened over the canvas goes on where they were.
      const goesToNode = action === 'focus' || action === 'open-text-editor'
      editor.handleWindowFocusAction(windowId, { preserveViewport: !goesToNode || get().projectView === 'folder' })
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
