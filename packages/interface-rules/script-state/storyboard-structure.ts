import { resolveGeneratedScriptDirectorBible } from '#schema/production/director-bible'
import { synchronizeGeneratedScriptShotDirectorPlan } from '#schema/production/director-plan'
import type { GeneratedScript, GeneratedScriptShot } from '#schema/production/generated-script'
import { reconcileGeneratedScriptShotLinks } from '#schema/production/shots/shot-links'
import { applyStoryboardCraftPipeline } from '#schema/scripts/craft/storyboard-craft'
import { isPromptCompositionBlockingIssue, type StoryboardIssue } from './storyboard-issues'
import { validateGeneratedScriptStoryboard } from './storyboard-validation'

export interface StoryboardPromptReadiness {
  ready: boolean
  /** What the storyboard only implies must be written into the script first. */
  requiresMaterialization: boolean
  blockingIssues: StoryboardIssue[]
}

export function getStoryboardPromptReadiness(
  script: GeneratedScript,
  { issues } = validateGeneratedScriptStoryboard(script),
): StoryboardPromptReadiness {
  const requiresMaterialization = !script.directorBible || !hasPersistedShotLinkChain(script) || issues.some(isStructureIssue)
  const blockingIssues = issues.filter(isPromptCompositionBlockingIssue)
  return { ready: !requiresMaterialization && blockingIssues.length === 0, requiresMaterialization, blockingIssues }
}

/** Writes bible, plans, contracts and links into the script. Every composed prompt must then be composed again. */
export function materializeGeneratedScriptStoryboardStructure(script: GeneratedScript): GeneratedScript {
  const crafted = applyStoryboardCraftPipeline(script, { sourceText: script.summary, prompt: script.title })
  const shots = crafted.shots.map(
    (shot): GeneratedScriptShot => ({
      ...synchronizeGeneratedScriptShotDirectorPlan(shot),
      finalPromptStatus: shot.finalPromptStatus === 'pending' ? 'pending' : 'stale',
    }),
  )
  return reconcileGeneratedScriptShotLinks({ ...crafted, shots, directorBible: resolveGeneratedScriptDirectorBible(crafted) })
}

const hasPersistedShotLinkChain = ({ shots, shotLinks }: GeneratedScript) => shotLinks?.length === Math.max(shots.length - 1, 0)

function isStructureIssue({ code, field, scope }: StoryboardIssue): boolean {
  if (scope === 'link') return code !== 'shotLink.needsReview'
  return (
    code === 'directorPlanFallback' || code === 'shotContinuityMismatch' || (code === 'missingShotField' && field === 'generationContract')
  )
}
