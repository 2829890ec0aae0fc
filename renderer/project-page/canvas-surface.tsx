/*
 * Puts the groups, connection lines and nodes into the pannable canvas and ties its pointer and
 * viewport events to the editor. The viewport makes a circle: the canvas reports a change to the
 * editor, whose state then comes back as the `viewport` prop. The size of the container is
 * measured here as well and kept in the editor's state.
 */
import { useLayoutEffect } from 'react'
import { InfiniteCanvas } from '#canvas/index'
import { CanvasNodes } from '../nodes/canvas-nodes'
import { useCanvasRenderPlan } from '../nodes/use-canvas-render-plan'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { useCanvasEditor, useEditorState } from '../workbench/editor/editor-context'
import { ConnectionLines } from '../workbench/graph/connection-lines'
import { useConnectionMenu } from '../workbench/graph/connection-menu'
import { CanvasGroups } from '../workbench/groups/canvas-groups'
import { resolveEffectiveCanvasToolMode } from '../workbench/chrome/temporary-tool-switch'

/** The canvas with everything that lies on it. */
export function CanvasSurface() {
  const editor = useCanvasEditor()
  // Worked out once and handed to all three layers, so that groups, lines and nodes go by the same
  // plan.
  const plan = useCanvasRenderPlan()
  const state = useEditorState((all) => ({
    projectId: all.project.id,
    viewport: all.document.viewport,
    toolMode: resolveEffectiveCanvasToolMode(all.canvasToolMode, all.temporaryToolSwitchActive),
    focusTransitioning: all.focusTransitioning,
    focusTransitionSettling: all.focusTransitionSettling,
  }))
  // The two belong together: letting go of the pointer on blank canvas calls `releaseConnection`,
  // and the menu is drawn beside the canvas, not among the things that move with it.
  const { releaseConnection, connectionMenu } = useConnectionMenu()
  // A layout effect runs after the container's ref is set and before the browser paints, so the
  // first measurement comes early enough for the first picture.
  useLayoutEffect(() => followViewportSize(editor), [editor])

  return (
    <>
      <InfiniteCanvas
        containerRef={editor.containerRef}
        navigationRef={editor.canvasNavigationRef}
        viewport={state.viewport}
        onViewportChange={editor.updateViewport}
        interactionMode={state.toolMode}
        wheelSurfaceId={`canvas-workbench:${state.projectId}`}
        focusTransitioning={state.focusTransitioning}
        focusTransitionSettling={state.focusTransitionSettling}
        onPointerMove={editor.handlePointerMove}
        onContextMenu={editor.handleContextMenu}
        onCanvasDeselect={editor.deselectCanvas}
        onBlankPointerDown={editor.handleBlankPointerDown}
        onBlankPointerUp={releaseConnection}
      >
        <CanvasGroups groups={plan.groups} />
        <ConnectionLines plan={plan} />
        <CanvasNodes plan={plan} />
      </InfiniteCanvas>
      <div className="canvas-cover" />
      {connectionMenu}
    </>
  )
}

function followViewportSize({ containerRef, set }: CanvasEditor): () => void {
  const container = containerRef.current
  // Without a container there is nothing to watch, yet the effect still gets a cleanup function to
  // call.
  if (!container) return () => {}
  const measure = () => set({ viewportSize: { width: container.clientWidth, height: container.clientHeight } })
  // The observer makes its first report only later in the frame, so the size is set once by hand
  // before it.
  measure()
  const sizes = new ResizeObserver(measure)
  sizes.observe(container)
  return () => sizes.disconnect()
}
