import { useSyncExternalStore } from 'react'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { useCanvasEditor, useEditorState } from '../editor/editor-context'

/** What the screen shows, also in the middle of a gesture. For small things over the canvas: they are rendered for every frame of it. */
export function useDisplayedViewport(): CanvasViewport {
  const { canvasNavigationRef } = useCanvasEditor()
  const stored = useEditorState((state) => state.document.viewport)
  return useSyncExternalStore(
    (listener) => canvasNavigationRef.current?.subscribeViewportPreview(listener) ?? (() => {}),
    () => canvasNavigationRef.current?.getDisplayedViewport() ?? stored,
  )
}
