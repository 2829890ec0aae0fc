import type { CanvasFeature } from '../workbench/features/canvas-feature'
import { generationTaskSlot } from '../workbench/features/generation-task-slot'
import { videoPromptPolishSlot } from '../workbench/features/workbench-slots'
import { generationTaskActions } from './control/task-actions'
import { GenerationQueueLayer } from './generation-queue-layer'
import { optimizeVideoNodePrompt } from './video/prompt-polish'

export const generationQueueFeature: CanvasFeature = {
  Layer: GenerationQueueLayer,
  fills: [
    generationTaskSlot.fill(generationTaskActions),
    videoPromptPolishSlot.fill((editor) => (windowId, prompt, request) => optimizeVideoNodePrompt(editor, windowId, prompt, request)),
  ],
}
