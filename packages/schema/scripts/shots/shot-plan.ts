import { toText } from '../../record-reading'

export type ShotPlanningMode = 'auto' | 'duration' | 'range' | 'fixed'

/** How a user plans the size of a storyboard; what the mode doesn't use is ignored. */
export interface ShotPlanningInput {
  sourceText?: string | null
  shotPlanningMode?: ShotPlanningMode | null
  targetDurationSeconds?: number | null
  minimumShotCount?: number | null
  maximumShotCount?: number | null
  targetShotCount?: number | null
}

/** How many shots a storyboard has to have, and how long its cut has to run. */
export interface ScriptShotPlan {
  source: 'explicit_shot_count' | 'target_duration' | 'source_scale'
  recommendedShotCount: number
  minimumShotCount: number
  maximumShotCount?: number
  targetDurationSeconds?: number
  minimumTotalDurationSeconds?: number
  maximumTotalDurationSeconds?: number
  /** False for a mere recommendation. */
  hardShotCount: boolean
}

const defaultPromptOnlyShotCount = 8
const sourceCharactersPerShot = 220
const targetAverageEditorialSeconds = 2.5
export const maxAverageEditorialSeconds = 3
export const minAverageEditorialSeconds = 2.25
const targetDurationTolerance = 0.1
/** More don't fit into what a text model can answer, either. */
export const MAXIMUM_SHOT_COUNT = 500

/** The time that one script request to a text model may take. */
export const SCRIPT_GENERATION_TIMEOUT_MS = 60 * 60 * 1000

export function resolveScriptShotPlan(input: ShotPlanningInput): ScriptShotPlan {
  const count = resolveStructuredShotCount(input)
  if (count) {
    const recommendedShotCount = Math.round((count.minimumShotCount + count.maximumShotCount) / 2)
    return { source: 'explicit_shot_count', recommendedShotCount, ...count, hardShotCount: true }
  }
  const targetDurationSeconds = input.shotPlanningMode === 'duration' ? readTargetDuration(input.targetDurationSeconds) : undefined
  if (targetDurationSeconds !== undefined) {
    return {
      source: 'target_duration',
      recommendedShotCount: Math.round(targetDurationSeconds / targetAverageEditorialSeconds),
      minimumShotCount: Math.ceil(targetDurationSeconds / maxAverageEditorialSeconds),
      maximumShotCount: Math.ceil(targetDurationSeconds / minAverageEditorialSeconds),
      targetDurationSeconds,
      minimumTotalDurationSeconds: Math.ceil(targetDurationSeconds * (1 - targetDurationTolerance)),
      maximumTotalDurationSeconds: Math.floor(targetDurationSeconds * (1 + targetDurationTolerance)),
      hardShotCount: true,
    }
  }
  const { suggestedShotCount } = estimateScriptShotScale(input.sourceText)
  return { source: 'source_scale', recommendedShotCount: suggestedShotCount, minimumShotCount: 0, hardShotCount: false }
}

/** The shot counts that the user set, whichever way round. */
function resolveStructuredShotCount({
  shotPlanningMode,
  targetShotCount,
  minimumShotCount,
  maximumShotCount,
}: ShotPlanningInput): { minimumShotCount: number; maximumShotCount: number } | undefined {
  if (shotPlanningMode !== 'fixed' && shotPlanningMode !== 'range') return undefined
  const counts = (shotPlanningMode === 'fixed' ? [targetShotCount] : [minimumShotCount, maximumShotCount]).map(Number)
  if (!counts.every(isShotCount)) return undefined
  return { minimumShotCount: Math.min(...counts), maximumShotCount: Math.max(...counts) }
}

/** How much there is to film, counted without white space. */
export function estimateScriptShotScale(sourceText: string | null | undefined): { sourceCharacters: number; suggestedShotCount: number } {
  const sourceCharacters = toText(sourceText).replace(/\s+/gu, '').length
  const suggestedShotCount = Math.ceil(sourceCharacters / sourceCharactersPerShot) || defaultPromptOnlyShotCount
  return { sourceCharacters, suggestedShotCount }
}

function isShotCount(count: number): boolean {
  return Number.isInteger(count) && count >= 1 && count <= MAXIMUM_SHOT_COUNT
}

function readTargetDuration(seconds: number | null | undefined): number | undefined {
  return typeof seconds === 'number' && seconds >= 15 && seconds <= 7200 ? Math.round(seconds) : undefined
}
