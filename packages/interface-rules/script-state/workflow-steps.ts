import { isScriptAssetWorkflowActive } from '../canvas/is-canvas-node-workflow-active'
import type { ScriptData } from '#schema/canvas/node-data'
import { SCRIPT_STEPS, type ScriptStep } from '#schema/scripts/production-steps'
import { getAllScriptAssets, isScriptAssetInventoryReady, listUnreadyScriptAssets } from './script-assets'
import { isScriptShotPromptReady } from './shot-prompts'

/** Which steps are done. */
export type ScriptWorkflowStepStatus = Readonly<Record<ScriptStep, boolean>>

export function getScriptWorkflowStepStatus(data: ScriptData | undefined, hasAllShotVideos = false): ScriptWorkflowStepStatus {
  const script = data?.script
  if (!script) return { script: false, assets: false, prompts: false, video: false }
  const hasShots = script.shots.length > 0
  // Where all was deleted there is nothing to be done with.
  const isEmpty = !hasShots && getAllScriptAssets(script).length === 0
  return {
    script: hasShots,
    assets: !isEmpty && isScriptAssetInventoryReady(data) && listUnreadyScriptAssets(script).length === 0,
    prompts: hasShots && script.shots.every(isScriptShotPromptReady),
    video: hasAllShotVideos,
  }
}

/** The first step that isn't done, and the last one when all are. */
export function getCurrentScriptWorkflowStep(status: ScriptWorkflowStepStatus): ScriptStep {
  return SCRIPT_STEPS.find((step) => !status[step]) ?? 'video'
}

/** The step that is being worked on now. */
export function getBusyScriptWorkflowStep(data: ScriptData): ScriptStep | null {
  if (isScriptAssetWorkflowActive(data)) return 'assets'
  return data.promptCompositionStatus === 'processing' || data.shotGroupingStatus === 'processing' ? 'prompts' : null
}
