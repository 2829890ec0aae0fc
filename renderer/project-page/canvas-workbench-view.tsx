/*
 * Chooses what the open project shows: a failed load, the folder view or the canvas with its
 * panels. The parts read what they need from the editor's state and hand the user's actions back
 * to the editor. Files dragged over the canvas or the panels on it are caught by one wrapper,
 * which passes them on only if they are really above it in the page. The guide and the context
 * menu are components of their own, so that their state redraws just them.
 */
import type { DragEvent } from 'react'
import { CanvasLoadFailure, CanvasOpening } from '../canvas-document'
import { StarterProjectGuide } from '../library/starter/starter-project-guide'
import { CanvasContextMenu } from '../workbench/add-node/canvas-context-menu'
import { CanvasEmptyState } from '../workbench/canvas-empty-state'
import { CanvasSurface } from './canvas-surface'
import { CanvasControls } from '../workbench/chrome/canvas-controls'
import { ProjectHeader } from '../workbench/chrome/project-header'
import { WorldControls } from '../workbench/chrome/world-controls'
import { useCanvasEditor, useEditorState } from '../workbench/editor/editor-context'
import { ActiveGroupPanel } from '../workbench/groups/active-group-panel'
import { CanvasOverlays } from '../workbench/overlays/canvas-overlays'
import { FolderView } from './project-folder/folder-view'
import { worldAccessSlot } from '../workbench/features/workbench-slots'
import { FeatureLayers } from './feature-layers'

/** The page of the open project. */
export function CanvasWorkbenchView() {
  const editor = useCanvasEditor()
  // A failure goes before the choice of view, so a broken project shows the retry in the folder
  // view, too.
  const { status, error } = useEditorState((state) => state.canvasLoad)
  const view = useEditorState((state) => state.projectView)
  // While loading, the chosen view is already mounted and `CanvasOpening` is added to it, so the
  // end of loading doesn't mount the view anew. The header stays in every state, also after a
  // failure.
  return (
    <main className="relative h-full overflow-hidden">
      {status === 'failed' ? (
        <CanvasLoadFailure error={error} onRetry={editor.retryLoad} />
      ) : view === 'folder' ? (
        <FolderView />
      ) : (
        <CanvasView />
      )}
      {status === 'loading' && <CanvasOpening />}
      <ProjectHeader />
    </main>
  )
}

/**
 * Its wrapper has the class `contents` and so no box of its own: the children are laid out as if
 * it weren't there, but their drag events still bubble through it.
 */
function CanvasView() {
  const editor = useCanvasEditor()
  // An empty list of windows means an empty project only once loading is done; without the check
  // for 'ready' the invitation could show up before the nodes arrive. The selector yields a
  // boolean, so moving a node doesn't change its result.
  const isEmpty = useEditorState((state) => state.canvasLoad.status === 'ready' && state.document.windows.length === 0)
  return (
    // What lies over the canvas takes no drops of its own, and the first file is often dropped on the invitation in the middle.
    <div
      className="contents"
      onDragOver={(event) => isOverCanvas(event) && editor.handleCanvasDragOver(event)}
      onDrop={(event) => isOverCanvas(event) && editor.handleCanvasDrop(event)}
    >
      <CanvasSurface />
      {isEmpty && <CanvasEmptyState onCreateStoryScript={editor.createStoryScriptStarter} />}
      <ActiveGroupPanel />
      <FeatureLayers kind="CanvasLayer" />
      <CanvasOverlays />
      <StarterGuide />
      <CanvasControls />
      <WorldControls className="fixed right-4 bottom-4 z-(--z-canvas-chrome)" />
      <CanvasMenu />
    </div>
  )
}

/** React also reports drags over dialogs that nodes and panels open elsewhere on the page. A file would land unseen below them. */
const isOverCanvas = ({ currentTarget, target }: DragEvent) => target instanceof Node && currentTarget.contains(target)

/** Beside the rail. */
function StarterGuide() {
  const editor = useCanvasEditor()
  // Takes the whole document and so changes with every edit, which is why this is kept out of
  // `CanvasView`.
  const document = useEditorState((state) => state.document)
  // If no feature fills the world slot, `onOpenWorld` is undefined rather than a function that
  // fails.
  return (
    <div className="absolute top-0 left-16">
      <StarterProjectGuide
        document={document}
        onFocus={editor.handleWindowFocusAction}
        onOpenWorld={worldAccessSlot.of(editor)?.openWorldAssets}
      />
    </div>
  )
}

function CanvasMenu() {
  const editor = useCanvasEditor()
  const menu = useEditorState((state) => state.contextMenu)
  const modules = useEditorState((state) => state.moduleDefinitions)
  // A null `contextMenu` is the closed state, and `onClose` below sets it back to that.
  if (!menu) return null
  // Upload and paste are started with `void`: the menu neither waits for them nor learns how they
  // end.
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
