/*
 * Derives the durations of a shot and its cuts from the cuts' bounds, walking them in order with a
 * cursor that holds the last end.
 */
import type { GeneratedScriptShot } from '../../production/generated-script'
import { formatTimelineTime } from './timed-video-prompt'
import { videoTimelineRangeLabel } from './video-prompt-timeline'

const TOLERANCE_SECONDS = 0.000001

/** The unit with the lengths that its cuts' bounds give; the very same one when they agree. Throws when the cuts leave a gap or overlap. */
export function reconcileVideoPromptSourceTimeline(shot: GeneratedScriptShot): GeneratedScriptShot {
  const stored = shot.timelineSegments
  if (!stored?.length) return shot
  let cursor = 0
  const timelineSegments = stored.map((segment) => {
    const { startSeconds, endSeconds } = segment
    // The cursor begins at 0, so the first cut must too. A negative start is refused even within
    // the tolerance.
    const follows = startSeconds >= 0 && Math.abs(startSeconds - cursor) <= TOLERANCE_SECONDS
    if (!follows || !Number.isFinite(endSeconds) || endSeconds <= startSeconds) {
      throw new Error(`[VIDEO_PROMPT_SOURCE_TIMELINE_INVALID] ${videoTimelineRangeLabel(segment)}: source-timeline-continuity`)
    }
    cursor = endSeconds
    // Rounding to six decimals clears float noise: 0.3 - 0.1 becomes 0.2. A span of 0.0000001
    // becomes 0 and throws next.
    const durationSeconds = Number(formatTimelineTime(endSeconds - startSeconds))
    if (durationSeconds <= 0) throw new Error('[VIDEO_PROMPT_SOURCE_TIMELINE_INVALID] Non-positive source duration.')
    // Keeping the same object lets the identity check below spot an unchanged timeline.
    return durationSeconds === segment.durationSeconds ? segment : { ...segment, durationSeconds }
  })
  const isUnchanged = shot.durationSeconds === cursor && timelineSegments.every((segment, position) => segment === stored[position])
  return isUnchanged ? shot : { ...shot, timelineSegments, durationSeconds: cursor }
}
