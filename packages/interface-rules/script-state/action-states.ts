import { isScriptAssetWorkflowActive, isScriptNodeGenerationActive } from '../canvas/is-canvas-node-workflow-active'
import type { ScriptData } from '#schema/canvas/node-data'
import type { GeneratedScript, GeneratedScriptShot } from '#schema/production/generated-script'
import { resolveScriptShotReferencedAssets } from '#schema/scripts/mentions/referenced-assets'
import { listCharactersOnlyHeardIn } from '#schema/scripts/shots/shown-assets'
import {
  getAllScriptAssets,
  isAssetGenerated,
  isScriptAssetIdentityReady,
  isScriptAssetInventoryReady,
  listUnreadyScriptAssets,
} from './script-assets'
import { isScriptShotPromptReady } from './shot-prompts'
import { getStoryboardPromptReadiness } from './storyboard-structure'
import { type StoryboardQualityReport, validateGeneratedScriptStoryboard } from './storyboard-validation'

export type ScriptWorkflowActionState = ReturnType<typeof getScriptWorkflowActionState>

type Activity = ReturnType<typeof readActivity>

/** What can be done with a script now. The storyboard's findings are for showing, and block nothing. */
export function getScriptWorkflowActionState(
  data: ScriptData = {},
  assetPreparationRunActive?: boolean,
  hasUncomposedShot = !(data.script?.shots ?? []).every(isScriptShotPromptReady),
) {
  const { script } = data
  const activity = readActivity(data, assetPreparationRunActive)
  const { assetInventoryReady, scriptGenerationActive } = activity
  const shots = script?.shots ?? []
  const assets = script ? getAllScriptAssets(script) : []
  const allAssetsGenerated = assetInventoryReady && script !== undefined && listUnreadyScriptAssets(script).length === 0
  const readyVideoShotIds = shots.filter((shot) => describeShot(data, activity, shot).canCreateVideoNode).map(({ id }) => id)
  // Checked only for those who ask: the buttons don't, and they follow every edit.
  const readiness = () => script && getStoryboardPromptReadiness(script, checkStoryboard(script))
  const promptCompositionDependenciesReady = assetInventoryReady && !scriptGenerationActive && !activity.shotGroupingBlocked
  const promptCompositionPrerequisitesReady = promptCompositionDependenciesReady && !activity.promptCompositionActive
  return {
    ...activity,
    allAssetIdentitiesReady: assetInventoryReady && assets.every(isScriptAssetIdentityReady),
    allAssetsGenerated,
    allPromptsReady: shots.length > 0 && !hasUncomposedShot,
    readyVideoShotIds,
    get storyboardQuality() {
      return script ? checkStoryboard(script) : null
    },
    get storyboardReadyForPromptComposition() {
      return readiness()?.ready ?? false
    },
    get storyboardRequiresMaterialization() {
      return readiness()?.requiresMaterialization ?? false
    },
    get storyboardPromptBlockingIssues() {
      return readiness()?.blockingIssues ?? []
    },
    promptCompositionDependenciesReady,
    promptCompositionPrerequisitesReady,
    get storyboardReadyForVideoGeneration() {
      return script !== undefined && checkStoryboard(script).passedForVideoGeneration
    },
    canGenerateAllAssets: assetInventoryReady && !allAssetsGenerated && !scriptGenerationActive && !activity.assetGenerationActive,
    canComposeAllPrompts: hasUncomposedShot && promptCompositionPrerequisitesReady,
    canGenerateBatchVideos: readyVideoShotIds.length > 0,
  }
}

export function getScriptShotWorkflowActionState(data: ScriptData | undefined, shotId: string, assetPreparationRunActive?: boolean) {
  const shot = data?.script?.shots.find(({ id }) => id === shotId)
  return describeShot(data ?? {}, readActivity(data ?? {}, assetPreparationRunActive), shot)
}

function readActivity(data: ScriptData, assetPreparationRunActive: boolean | undefined) {
  return {
    assetInventoryReady: isScriptAssetInventoryReady(data),
    scriptGenerationActive: isScriptNodeGenerationActive(data),
    assetGenerationActive: isScriptAssetWorkflowActive(data, assetPreparationRunActive),
    promptCompositionActive: data.promptCompositionStatus === 'processing',
    shotGroupingActive: data.shotGroupingStatus === 'processing',
    shotGroupingBlocked: data.shotGroupingStatus === 'processing' || data.shotGroupingStatus === 'failed',
  }
}

function describeShot(
  { script, promptCompositionShotIds: composing }: ScriptData,
  activity: Activity,
  shot: GeneratedScriptShot | undefined,
) {
  const referencedAssets = script && shot ? resolveScriptShotReferencedAssets(script, shot) : []
  const heardIds = script && shot ? listCharactersOnlyHeardIn(script, shot) : []
  const missingAssets = referencedAssets.filter((asset) =>
    heardIds.includes(asset.id) ? !isScriptAssetIdentityReady(asset) : !isAssetGenerated(asset),
  )
  const promptReady = shot !== undefined && isScriptShotPromptReady(shot)
  const shotPromptCompositionActive = activity.promptCompositionActive && (!composing?.length || composing.includes(shot?.id ?? ''))
  const isHeldUp = activity.scriptGenerationActive || activity.shotGroupingBlocked || shotPromptCompositionActive
  const canPrepare = shot !== undefined && activity.assetInventoryReady && !isHeldUp
  return {
    ...activity,
    shot,
    referencedAssets,
    missingAssets,
    missingAssetIds: missingAssets.map(({ id }) => id),
    promptReady,
    shotPromptCompositionActive,
    canPrepare,
    canCreateVideoNode: canPrepare && promptReady && missingAssets.length === 0,
  }
}

// Every progress report makes new node data around the same script.
const reports = new WeakMap<GeneratedScript, StoryboardQualityReport>()

function checkStoryboard(script: GeneratedScript): StoryboardQualityReport {
  const report = reports.get(script) ?? validateGeneratedScriptStoryboard(script)
  reports.set(script, report)
  return report
}
