import { scriptDialogSlot } from '../workbench/features/workbench-slots'
import type { CanvasFeature } from '../workbench/features/canvas-feature'
import { openScriptDialog } from './open-script-dialog'
import { StoryboardLayer } from './storyboard-layer'

export const storyboardFeature: CanvasFeature = {
  Layer: StoryboardLayer,
  fills: [scriptDialogSlot.fill((editor) => (windowId, workspace) => openScriptDialog(editor, windowId, workspace))],
}
