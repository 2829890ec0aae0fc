import type { ScriptData } from '#schema/canvas/node-data'
import {
  maxAverageEditorialSeconds,
  minAverageEditorialSeconds,
  type ScriptShotPlan,
  type ShotPlanningMode,
} from '#schema/scripts/shots/shot-plan'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'

const FIRST_TARGET_SECONDS = 60

/** Empty fields of the chosen mode begin with what the plan was so far. */
export function createPlanningModePatch(data: ScriptData, plan: ScriptShotPlan, shotPlanningMode: ShotPlanningMode): ScriptData {
  const count = plan.recommendedShotCount
  const minimumShotCount = Math.max(1, Math.floor(count * 0.75))
  const starts: Record<ShotPlanningMode, ScriptData> = {
    auto: {},
    duration: { targetDurationSeconds: plan.targetDurationSeconds ?? FIRST_TARGET_SECONDS },
    range: { minimumShotCount, maximumShotCount: Math.max(minimumShotCount, Math.ceil(count * 1.25)) },
    fixed: { targetShotCount: count },
  }
  const missing = Object.entries(starts[shotPlanningMode]).filter(([field]) => !data[field as keyof ScriptData])
  return { shotPlanningMode, ...Object.fromEntries(missing) }
}

/** A mode without a usable value leaves the count to the source text, as the automatic one does. */
export function formatCountSummary(
  { source, minimumShotCount: minimum, maximumShotCount: maximum = minimum }: ScriptShotPlan,
  t: Translate,
): string {
  if (source === 'source_scale') return t('canvas.prompt.shotPlanning.summaryAuto')
  const key = minimum === maximum ? 'summaryExact' : 'summaryRange'
  return interpolateMessage(t(`canvas.prompt.shotPlanning.${key}`), { count: minimum, minimum, maximum })
}

export function formatDurationSummary(plan: ScriptShotPlan, t: Translate): string {
  const runtime = estimateScriptShotRuntime(plan)
  if (!runtime) return t('canvas.prompt.shotPlanning.durationAdaptive')
  const { minimumSeconds: minimum, maximumSeconds: maximum } = runtime
  if (minimum === maximum) return interpolateMessage(t('canvas.prompt.shotPlanning.durationMinutes'), { minutes: toMinutes(minimum) })
  if (maximum < 60) return interpolateMessage(t('canvas.prompt.shotPlanning.durationRangeSeconds'), { minimum, maximum })
  return interpolateMessage(t('canvas.prompt.shotPlanning.durationRangeMinutes'), {
    minimum: toMinutes(minimum),
    maximum: toMinutes(maximum),
  })
}

function estimateScriptShotRuntime({ source, targetDurationSeconds, minimumShotCount, maximumShotCount }: ScriptShotPlan) {
  if (targetDurationSeconds) return { minimumSeconds: targetDurationSeconds, maximumSeconds: targetDurationSeconds }
  if (source !== 'explicit_shot_count') return undefined
  return {
    minimumSeconds: Math.ceil(minimumShotCount * minAverageEditorialSeconds),
    maximumSeconds: Math.ceil((maximumShotCount ?? minimumShotCount) * maxAverageEditorialSeconds),
  }
}

const toMinutes = (seconds: number) => Number((seconds / 60).toFixed(seconds < 60 ? 2 : 1))
