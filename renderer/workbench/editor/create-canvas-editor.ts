import { createCanvasModuleActions } from '../../nodes/actions/canvas-module-actions'
import { createCanvasImportActions } from '../../nodes/import/canvas-import-actions'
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

/** Builds the editor from its core. Every group of actions is one line here; see the README. */
export function createCanvasEditor(core: EditorCore): CanvasEditor {
  // Groups take the editor while it is being filled, so they read what others offer only when they are called.
  const editor = { ...core } as CanvasEditor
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
    createCanvasImportActions(editor),
    createCanvasPasteActions(editor),
    createMediaVersionActions(editor),
  )
}
