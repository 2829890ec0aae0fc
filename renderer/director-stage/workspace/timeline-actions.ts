/*
 * Moves the playhead, edits keyframes and turns drawn strokes into motion. Each action reads the
 * current stage and workspace state when it is called, computes new data with the edit functions
 * and hands it to commit. A motion path goes through phases: toggling starts a stroke, extending
 * adds points, finishing makes it pending, and confirming turns it into keyframes. Presets, paths
 * and clearing share one ending, replaceSelectedKeyframes.
 */
import type { DirectorStageKeyframe, Vector3 } from '#schema/production/director-stage/director-stage'
import {
  createDirectorStageCameraKeyframe,
  createDirectorStageObjectKeyframe,
} from '#schema/production/director-stage/director-stage-editing'
import {
  createDirectorStageCameraMotionKeyframes,
  createDirectorStageCameraPathKeyframes,
  createDirectorStageMotionPathPlan,
  createDirectorStageObjectPathKeyframes,
  type DirectorStageCameraMotionPreset,
} from '#schema/production/director-stage/director-stage-motion'
import { clamp } from '#schema/record-reading'
import * as edits from './stage-edits'
import { findPosed, holdsPlayhead, type SessionCore } from './workspace-state'

/**
 * Pixels, as they are compared with the window's inner height.
 */
export const TIMELINE_HEIGHT = { min: 144, max: 560 }
/** What the timeline leaves of the window. */
const ROOM_ABOVE_TIMELINE = 240
/**
 * Points closer than this to the last one are dropped, which thins the stroke and keeps a click
 * from becoming a path.
 */
const STROKE_STEP_METERS = 0.08

/** Playback, keyframes and motion paths. */
export function createTimelineActions({ host: { read }, get, set, commit, seek }: SessionCore) {
  // A function rather than a value, because selection, playhead and stage can change between two
  // actions.
  const posedSelection = () => findPosed(read(), get().selected, get().timelineTime)

  function replaceSelectedKeyframes(keyframes: readonly DirectorStageKeyframe[]) {
    const { selected } = get()
    // The playhead returns to the start only if the commit succeeds; data that did not change
    // counts as success.
    if (selected && commit(edits.replaceKeyframes(read(), selected, keyframes))) seek(0)
    // The drawn path goes even when nothing was committed.
    set({ path: undefined })
  }

  return {
    togglePlayback: () => {
      if (holdsPlayhead(get())) return
      // From the end, playback starts over; without a loop the next advance would otherwise stop
      // it at once.
      if (!get().playing && get().timelineTime >= read().timeline.duration) seek(0)
      set({ playing: !get().playing })
    },
    advancePlayback: (seconds: number) => {
      const { duration, loop } = read().timeline
      if (!get().playing) return
      const time = get().timelineTime + Math.max(0, seconds)
      // Reaching the end exactly wraps to 0 in a loop, since 10 % 10 is 0.
      set(time < duration || loop ? { timelineTime: time % duration } : { timelineTime: duration, playing: false })
    },
    toggleTimeline: () => set({ timelineOpen: !get().timelineOpen, playing: false }),
    updateTimelineHeight: (height: number) => {
      const { min, max } = TIMELINE_HEIGHT
      // The inner clamp keeps the upper limit from falling below the minimum. A window 700 high
      // allows 460; one 300 high would allow 60, which is raised to 144.
      set({ timelineHeight: clamp(height, min, clamp(innerHeight - ROOM_ABOVE_TIMELINE, min, max)) })
    },
    updateTimelineDuration: (seconds: number) => commit(edits.updateTimelineDuration(read(), seconds)),
    setLoop: (loop: boolean) => commit(edits.updateTimeline(read(), { loop })),
    addOrUpdateTimelineKeyframe: () => {
      // The pose at the playhead is recorded, including values that lie between two keyframes.
      const { object, camera } = posedSelection()
      const time = get().timelineTime
      const keyframe = object ? createDirectorStageObjectKeyframe(object, time) : camera && createDirectorStageCameraKeyframe(camera, time)
      if (keyframe) commit(edits.setKeyframe(read(), keyframe))
    },
    deleteTimelineKeyframe: (id: string) =>
      commit(edits.updateTimeline(read(), { keyframes: read().timeline.keyframes.filter((keyframe) => keyframe.id !== id) })),
    applyCameraMotionPreset: (preset: DirectorStageCameraMotionPreset) => {
      const { camera } = posedSelection()
      if (camera) replaceSelectedKeyframes(createDirectorStageCameraMotionKeyframes(camera, read().timeline.duration, preset))
    },

    // Needs a selection. Toggling while drawing discards the stroke, and toggling with a pending
    // path starts a new one.
    toggleDrawPath: () => set({ path: get().selected && get().path?.phase !== 'drawing' ? { phase: 'drawing', stroke: [] } : undefined }),
    cancelMotionPath: () => set({ path: undefined }),
    extendMotionPath: (point: Vector3 | undefined) => {
      const { path } = get()
      if (!point || path?.phase !== 'drawing') return
      const last = path.stroke.at(-1)
      // Measured on x and z alone, so a change in height does not add a point.
      if (last && Math.hypot(point[0] - last[0], point[2] - last[2]) < STROKE_STEP_METERS) return
      set({ path: { phase: 'drawing', stroke: [...path.stroke, point] } })
    },
    finishMotionPath: () => {
      const { path, selected } = get()
      // The plan serves as a test that at least two points remain. The stroke itself is kept, and
      // the keyframes are computed on confirming, with the duration of that moment.
      const plan = path && selected && createDirectorStageMotionPathPlan(path.stroke, read().timeline.duration, selected.kind)
      set({ path: plan && plan.points.length >= 2 ? { phase: 'pending', stroke: path.stroke } : undefined })
    },
    confirmMotionPath: () => {
      const { path } = get()
      if (path?.phase !== 'pending') return
      // Read before the keyframes are replaced, because replacing them moves the playhead and with
      // it the pose.
      const { object, camera } = posedSelection()
      const { duration } = read().timeline
      if (object) replaceSelectedKeyframes(createDirectorStageObjectPathKeyframes(object, path.stroke, duration))
      if (camera) replaceSelectedKeyframes(createDirectorStageCameraPathKeyframes(camera, path.stroke, duration))
    },
    // An empty list takes the same way as a new path, so the playhead also returns to the start.
    clearSelectedTargetPath: () => replaceSelectedKeyframes([]),
  }
}
