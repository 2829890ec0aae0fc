import type { DirectorStageKeyframe } from '#schema/production/director-stage/director-stage'
import { KEYFRAME_TIME_TOLERANCE_SECONDS } from '#schema/production/director-stage/director-stage-editing'

/** An object or a camera: what can be selected and have keyframes. */
export interface StageTarget {
  kind: DirectorStageKeyframe['kind']
  id: string
}

export const isSameTarget = (target: StageTarget, other: StageTarget | undefined) => target.kind === other?.kind && target.id === other.id

export const isKeyframeOf = ({ kind, targetId }: DirectorStageKeyframe, target: StageTarget | undefined) =>
  kind === target?.kind && targetId === target.id

export const keyframesOf = (keyframes: readonly DirectorStageKeyframe[], target: StageTarget | undefined) =>
  keyframes.filter((keyframe) => isKeyframeOf(keyframe, target))

export const liesAt = (keyframe: DirectorStageKeyframe, time: number) => Math.abs(keyframe.time - time) <= KEYFRAME_TIME_TOLERANCE_SECONDS

/** A keyframe takes the place and the id of one that its target already has at that time. */
export function upsertTimelineKeyframe(
  keyframes: readonly DirectorStageKeyframe[],
  keyframe: DirectorStageKeyframe,
): DirectorStageKeyframe[] {
  const target = { kind: keyframe.kind, id: keyframe.targetId }
  const known = keyframes.find((other) => isKeyframeOf(other, target) && liesAt(other, keyframe.time))
  return known ? keyframes.map((other) => (other === known ? { ...keyframe, id: known.id } : other)) : [...keyframes, keyframe]
}

export function nearestKeyframeAtTime(
  keyframes: readonly DirectorStageKeyframe[],
  target: StageTarget | undefined,
  time: number,
): DirectorStageKeyframe | undefined {
  return keyframesOf(keyframes, target)
    .filter((keyframe) => liesAt(keyframe, time))
    .toSorted((first, second) => Math.abs(first.time - time) - Math.abs(second.time - time))[0]
}
