import type { ScriptWorkflowActionState } from '#interface-rules/script-state/index'
import type { MessageKey } from '../../foundation/texts/messages'

// Why a step can't be started; nothing while it can.

const WRITING = 'canvas.nodeCards.script.regenerating'

export function findRegenerationObstacle(
  workflow: ScriptWorkflowActionState,
  canGenerate: boolean,
  isMakingVideos: boolean,
): MessageKey | undefined {
  if (isMakingVideos) return 'canvas.nodeTopBar.disabled.videoGenerationActive'
  if (workflow.scriptGenerationActive) return WRITING
  if (workflow.assetGenerationActive) return 'canvas.nodeTopBar.disabled.assetGenerationActive'
  if (workflow.promptCompositionActive) return 'canvas.nodeTopBar.disabled.promptCompositionActive'
  return canGenerate ? undefined : 'canvas.nodeTopBar.disabled.scriptNotReady'
}

export function findAssetsObstacle(workflow: ScriptWorkflowActionState): MessageKey | undefined {
  if (workflow.canGenerateAllAssets) return undefined
  if (workflow.scriptGenerationActive) return WRITING
  return `canvas.nodeTopBar.disabled.${workflow.allAssetsGenerated ? 'allAssetsGenerated' : 'scriptAssetsNotReady'}`
}

export function findPromptsObstacle(workflow: ScriptWorkflowActionState): MessageKey | undefined {
  if (workflow.canComposeAllPrompts) return undefined
  if (workflow.scriptGenerationActive) return WRITING
  if (workflow.shotGroupingActive) return 'canvas.nodeTopBar.disabled.shotGroupingActive'
  if (workflow.shotGroupingBlocked) return 'canvas.nodeTopBar.disabled.shotGroupingFailed'
  if (!workflow.assetInventoryReady) return 'canvas.nodeTopBar.disabled.scriptAssetsNotReady'
  return `canvas.nodeTopBar.disabled.${workflow.allPromptsReady ? 'allPromptsReady' : 'scriptPromptsNotReady'}`
}
