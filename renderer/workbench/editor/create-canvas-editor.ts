import { createCanvasModuleActions } from '../node-actions/canvas-module-actions'
import { createCanvasDeletionActions } from '../deletion/canvas-deletion-actions'
import { createCanvasGestureActions } from '../editing/canvas-gesture-actions'
import { createCanvasPasteActions } from '../editing/canvas-paste-actions'
import { createMediaVersionActions } from '../editing/media-version-actions'
import { createSmartLayoutActions } from '../editing/smart-layout-actions'
import { createCanvasGraphInteractions } from '../graph/canvas-graph-interactions'
import { createCanvasGroupInteractions } from '../groups/canvas-group-interactions'
import { createCanvasSelectionActions } from '../viewport/canvas-selection-actions'
import { createCanvasViewportInteractions } from '../viewport/canvas-viewport-interactions'
import type { CanvasEditor, EditorCore } from './canvas-editor'
import { createProjectViewActions } from './project-view-actions'
import { createWorkbenchActions } from './workbench-actions'
import type { CanvasFeature } from '../features/canvas-feature'
import { followRemovals } from './forget-missing'

/** Builds the editor from its core. Features fill its slots; see the README. */
export function createCanvasEditor(core: EditorCore, features: readonly CanvasFeature[]): CanvasEditor {
  // Groups take the editor while it is being filled, so they read what others offer only when they are called.
  const editor = { ...core } as CanvasEditor
  followRemovals(editor)
  for (const { fills = [] } of features) for (const fill of fills) fill(editor)
  return Object.assign(
    editor,
    createWorkbenchActions(editor),
    createProjectViewActions(editor),
    createCanvasModuleActions(editor),
    createCanvasGraphInteractions(editor),
    createCanvasDeletionActions(editor),
    createCanvasGroupInteractions(editor),
    createCanvasSelectionActions(editor),
    createCanvasViewportInteractions(editor),
    createCanvasGestureActions(editor),
    createSmartLayoutActions(editor),
    createCanvasPasteActions(editor),
    createMediaVersionActions(editor),
  )
}
