import type { CanvasFeature } from '../../workbench/features/canvas-feature'
import { scriptVideosBarSlot } from '../../workbench/features/node-bar-slots'
import { ScriptVideosBar } from './script-batch-video-buttons'
import { ScriptVideoCreationDialog } from './script-video-creation-dialog'

export const shotVideosFeature: CanvasFeature = {
  Layer: ScriptVideoCreationDialog,
  fills: [scriptVideosBarSlot.fill(() => ScriptVideosBar)],
}
