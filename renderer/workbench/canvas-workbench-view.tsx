/*
 * Puts the page of a project together from the editor's state. The load status decides between the
 * canvas and the failure notice, and with it whether panels, overlays and controls are drawn; the
 * project chrome remains in either case. CanvasMenu follows the contextMenu record in the same
 * state: setting it shows the menu, and setting it to null removes it.
 */
import { CanvasLoadFailure } from '../canvas-document'
import { CanvasContextMenu } from './add-node/canvas-context-menu'
import { CanvasEmptyState } from './canvas-empty-state'
import { CanvasSurface } from './canvas-surface'
import { CanvasControls } from './chrome/canvas-controls'
import { ProjectChrome } from './chrome/project-chrome'
import { useCanvasEditor, useEditorState } from './editor/editor-context'
import { ActiveGroupPanel } from './groups/active-group-panel'
import { CanvasOverlays } from './overlays/canvas-overlays'

/** The page of the open project. */
export function CanvasWorkbenchView() {
  const editor = useCanvasEditor()
  const { status, error } = useEditorState((state) => state.canvasLoad)
  // Emptiness counts only together with the status ready, so that a document still loading does
  // not invite a first node.
  const isEmpty = useEditorState((state) => state.document.windows.length === 0)
  const projectName = useEditorState((state) => state.project.name)
  return (
    <main className="relative h-full overflow-hidden">
      {status === 'failed' ? <CanvasLoadFailure error={error} onRetry={editor.retryLoad} /> : <CanvasSurface />}
      {status === 'ready' && isEmpty && <CanvasEmptyState onCreateStoryScript={editor.createStoryScriptStarter} />}
      {status !== 'failed' && (
        <>
          <ActiveGroupPanel />
          <CanvasOverlays />
          <CanvasControls />
        </>
      )}
      <ProjectChrome projectName={projectName} onBackToProjects={editor.onBackToProjects} onRenameProject={editor.onProjectRename} />
      <CanvasMenu />
    </main>
  )
}

/**
 * Passes the result of createModuleFromMenu on, because false keeps the menu open. The record is
 * cleared in onClose, after the exit animation; clearing it earlier would cut the animation short.
 */
function CanvasMenu() {
  const editor = useCanvasEditor()
  const menu = useEditorState((state) => state.contextMenu)
  const modules = useEditorState((state) => state.moduleDefinitions)
  if (!menu) return null
  return (
    <CanvasContextMenu
      menu={menu}
      modules={modules}
      onCreateModule={(definition) => editor.createModuleFromMenu(definition)}
      onUpload={(position) => void editor.requestCanvasUpload(position)}
      onPaste={(position) => void editor.requestCanvasPaste(position)}
      onClose={() => editor.set({ contextMenu: null })}
    />
  )
}
