import type { GeneratedScript, GeneratedScriptShot } from '#schema/production/generated-script'
import { toText } from '#schema/record-reading'
import { resolveScriptShotPlan, type ShotPlanningInput } from '#schema/scripts/shots/shot-plan'
import { sumDurations } from '#schema/scripts/spreadsheets/spreadsheet-import'
import { TIMED_ACTION_RANGE_PATTERN } from '#schema/scripts/craft/timed-action'

export type ShotPlanIssue =
  | { code: 'invalid_timeline_segments' | 'multiple_timed_segments'; shot: number }
  | { code: `${'shot_count' | 'duration'}_${'under' | 'over'}coverage`; minimum: number; maximum: number; actual: number }

const TOLERANCE_SECONDS = 0.05
const NUMBERED_SHOT = /(?:shot|镜头)\s*\d/iu

/** Where a model's script isn't what was asked for; the weightiest first. */
export function validateGeneratedScriptShotPlan({ shots }: GeneratedScript, request: ShotPlanningInput): ShotPlanIssue[] {
  const issues = shots.flatMap((shot): ShotPlanIssue[] => {
    if (!shot.timelineSegments?.length) return packsSeveralShots(shot) ? [{ code: 'multiple_timed_segments', shot: shot.index }] : []
    return hasValidStructuredTimeline(shot) ? [] : [{ code: 'invalid_timeline_segments', shot: shot.index }]
  })
  const plan = resolveScriptShotPlan(request)
  if (!plan.hardShotCount) return issues
  return [
    ...issues,
    ...checkBounds('shot_count', shots.length, plan.minimumShotCount, plan.maximumShotCount),
    ...checkBounds('duration', sumDurations(shots), plan.minimumTotalDurationSeconds, plan.maximumTotalDurationSeconds),
  ]
}

function checkBounds(measure: 'shot_count' | 'duration', actual: number, minimum = 0, maximum?: number): ShotPlanIssue[] {
  const figures = { minimum, maximum: maximum ?? minimum, actual }
  if (actual < minimum) return [{ code: `${measure}_undercoverage`, ...figures }]
  return maximum && actual > maximum ? [{ code: `${measure}_overcoverage`, ...figures }] : []
}

function packsSeveralShots({
  visualDescription,
  dialogueOrNarration,
  cameraMotion,
  directorPlan,
  finalPrompt,
}: GeneratedScriptShot): boolean {
  return [visualDescription, dialogueOrNarration, cameraMotion, directorPlan?.actionProgression, finalPrompt]
    .map(toText)
    .some((text) => NUMBERED_SHOT.test(text) && (text.match(TIMED_ACTION_RANGE_PATTERN)?.length ?? 0) > 1)
}

/** Its segments name rising rows, each once, and fill the shot without gaps. */
function hasValidStructuredTimeline({ timelineSegments: segments = [], durationSeconds }: GeneratedScriptShot): boolean {
  // Written so that a time that is no number is never near.
  const isNear = (one: number, other: number) => Math.abs(one - other) <= TOLERANCE_SECONDS
  const followsOn = segments.every((segment, position) => {
    const { endSeconds = 0, sourceShotIndex = 0 } = segments[position - 1] ?? {}
    return (
      Boolean(toText(segment.sourceShotId) && toText(segment.visualDescription)) &&
      Number.isInteger(segment.sourceShotIndex) &&
      segment.sourceShotIndex > sourceShotIndex &&
      isNear(segment.startSeconds, endSeconds) &&
      segment.endSeconds > segment.startSeconds &&
      isNear(segment.durationSeconds, segment.endSeconds - segment.startSeconds)
    )
  })
  const sourceIds = new Set(segments.map(({ sourceShotId }) => sourceShotId))
  return followsOn && sourceIds.size === segments.length && isNear(segments.at(-1)?.endSeconds ?? NaN, durationSeconds)
}
