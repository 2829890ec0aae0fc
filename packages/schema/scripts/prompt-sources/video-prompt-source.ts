import type { GeneratedScriptShot } from '../../production/generated-script'
import { reconcileVideoPromptSourceTimeline } from '../../prompts/timeline/source-timeline'
import { findVideoPromptSourceShot, type VideoPromptSource } from '../../prompts/timeline/timed-video-prompt'
import { MAX_MERGED_SHOT_DURATION_SECONDS } from '../shots/shot-merging'

/** Checked before a model is paid to write the unit's prompt. */
export function prepareVideoPromptSourceShot(source: GeneratedScriptShot): GeneratedScriptShot {
  const shot = reconcileVideoPromptSourceTimeline(source)
  if (shot.timelineSegments?.length && shot.durationSeconds > MAX_MERGED_SHOT_DURATION_SECONDS) {
    throw new Error(`[VIDEO_PROMPT_SOURCE_DURATION_EXCEEDED] ${shot.durationSeconds}s > ${MAX_MERGED_SHOT_DURATION_SECONDS}s`)
  }
  return shot
}

/** A request for a unit with cuts takes the unit's own length, whatever it asked for. */
export function prepareVideoPromptSourceInput<Input extends VideoPromptSource>(input: Input): Input {
  const { sourceScript, sourceScriptShotId, sourceScriptShotIndex } = input
  if (!sourceScript) return input
  const source = findVideoPromptSourceShot(input)
  if (!source && (sourceScriptShotId || sourceScriptShotIndex !== undefined)) {
    throw new Error('[VIDEO_PROMPT_SOURCE_TIMELINE_INVALID] Source generation unit not found.')
  }
  if (!source?.timelineSegments?.length) return input
  const shot = prepareVideoPromptSourceShot(source)
  return {
    ...input,
    sourceScriptShotId: shot.id,
    sourceScriptShotIndex: shot.index,
    durationSeconds: shot.durationSeconds,
    sourceScript: { ...sourceScript, shots: sourceScript.shots.map((other) => (other === source ? shot : other)) },
  }
}
