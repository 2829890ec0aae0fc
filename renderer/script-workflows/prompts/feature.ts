import { useEffect } from 'react'
import { scriptBatchSlot } from '../../generation-queue'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import type { CanvasFeature } from '../../workbench/features/canvas-feature'
import { scriptAssetActions } from '../assets/script-asset-actions'
import { followPromptTasks } from './follow-prompt-tasks'
import { scriptPromptActions } from './prompt-actions'

export const scriptPromptsFeature: CanvasFeature = {
  Layer: PromptTaskFollower,
  fills: [
    scriptBatchSlot.fill((editor) => ({
      cancelAllScriptPromptsById: scriptPromptActions(editor).cancelAllScriptPromptsById,
      cancelScriptAssetPreparation: (windowId) => scriptAssetActions(editor).cancelScriptAssetPreparation(windowId),
    })),
  ],
}

function PromptTaskFollower() {
  const editor = useCanvasEditor()
  useEffect(() => followPromptTasks(editor), [editor])
  return null
}
