import { CanvasLoadFailure } from '../canvas-document'
import { CanvasSurface } from './canvas-surface'
import { useCanvasEditor, useEditorState } from './editor/editor-context'

/** The page of the open project. */
export function CanvasWorkbenchView() {
  const editor = useCanvasEditor()
  const { status, error } = useEditorState((state) => state.canvasLoad)
  return (
    <main className="relative h-full overflow-hidden">
      {status === 'failed' ? <CanvasLoadFailure error={error} onRetry={editor.retryLoad} /> : <CanvasSurface />}
    </main>
  )
}
