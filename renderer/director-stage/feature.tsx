/*
 * Registers the stage node with the canvas: its card, a layer for the workspace and the action
 * that opens it. The action puts a window id into the dialog state, the layer shows the workspace
 * of that node, and closing puts null there.
 */
import { lazy, Suspense } from 'react'
import { useCanvasEditor } from '../workbench/editor/editor-context'
import type { CanvasFeature } from '../workbench/features/canvas-feature'
import { createNodeDialogState } from '../workbench/features/feature-state'
import { directorStageSlot } from '../workbench/features/workbench-slots'
import { DirectorStageModule } from './director-stage-module'

/**
 * Wrapped because lazy expects a default export.
 */
const DirectorStageDialog = lazy(async () => ({ default: (await import('./director-stage-dialog')).DirectorStageDialog }))

const directorStageDialog = createNodeDialogState()

export const directorStageFeature: CanvasFeature = {
  cards: { 'director-stage': DirectorStageModule },
  Layer: DirectorStageLayer,
  fills: [directorStageSlot.fill((editor) => (windowId) => directorStageDialog.set(editor, { windowId }))],
}

function DirectorStageLayer() {
  const editor = useCanvasEditor()
  const opened = directorStageDialog.useValue()
  if (!opened) return null
  // The key gives another node a fresh workspace instead of one with leftover state.
  return (
    <Suspense>
      <DirectorStageDialog key={opened.windowId} windowId={opened.windowId} onClose={() => directorStageDialog.set(editor, null)} />
    </Suspense>
  )
}
