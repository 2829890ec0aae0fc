/*
 * Computes the next version of a stage from the present one, without changing the one it is given.
 * Callers pass the result to a commit, and may chain several edits first so that they arrive as
 * one. Changes to an object or a camera go either into the thing itself or into a keyframe,
 * depending on the playhead's time. Timeline changes pass through one helper that keeps the
 * keyframes sorted by time, and other code here relies on that order.
 */
import type {
  DirectorStageCamera,
  DirectorStageData,
  DirectorStageKeyframe,
  DirectorStageObject,
  DirectorStageSettings,
  DirectorStageTimeline,
} from '#schema/production/director-stage/director-stage'
import {
  createDirectorStageCameraKeyframe,
  createDirectorStageId,
  createDirectorStageObjectKeyframe,
  hasTimelineKeyframeAtTime,
  moveAside,
  touchDirectorStageCameras,
  updateDirectorStageActiveSceneObjects,
  updateDirectorStageCamera,
} from '#schema/production/director-stage/director-stage-editing'
import { evaluateCameraAtTime, evaluateObjectAtTime } from '#schema/production/director-stage/director-stage-evaluation'
import { DIRECTOR_STAGE_ACTOR_PALETTES } from '#schema/production/director-stage/director-stage-presets'
import { clamp, numberOr } from '#schema/record-reading'
import { isKeyframeOf, keyframesOf, type StageTarget, upsertTimelineKeyframe } from '../timeline/keyframes'

// Every edit answers the next stage. Those that change what a camera sees touch the cameras, which spoils earlier captures.

const CAMERA_VIEW_FIELDS = ['position', 'target', 'roll', 'fov']

/**
 * Starts over after the last palette: with five of them, index 7 gives number 2.
 */
export const actorPaletteAt = (index: number) => DIRECTOR_STAGE_ACTOR_PALETTES[index % DIRECTOR_STAGE_ACTOR_PALETTES.length]!

/** Moves and poses go into a keyframe, except at the start of an object that has none there. */
export function updateObject(data: DirectorStageData, id: string, patch: Partial<DirectorStageObject>, time: number): DirectorStageData {
  const object = data.objects.find((candidate) => candidate.id === id)
  if (!object) return data
  if (('transform' in patch || 'pose' in patch) && editsKeyframe(data, { kind: 'object', id }, time)) {
    // The patch is laid over the object as it stands at this time, so moving it halfway between
    // two keyframes keeps the pose it has there.
    return setKeyframe(data, createDirectorStageObjectKeyframe({ ...evaluateObjectAtTime(data, object, time), ...patch }, time))
  }
  const objects = data.objects.map((other) => (other === object ? { ...object, ...patch } : other))
  // The last argument is false when only the lock changes, as that alters nothing a camera sees.
  return updateDirectorStageActiveSceneObjects(data, objects, !holdsOnly(patch, ['locked']))
}

export function updateCamera(data: DirectorStageData, id: string, patch: Partial<DirectorStageCamera>, time: number): DirectorStageData {
  const camera = data.cameras.find((candidate) => candidate.id === id)
  // An empty patch would pass the check below as a pure view change, and at any time after 0 would
  // write a keyframe.
  if (!camera || Object.keys(patch).length === 0) return data
  // All fields must belong to the view. A patch that also renames the camera goes to the camera
  // itself, whatever the time.
  if (holdsOnly(patch, CAMERA_VIEW_FIELDS) && editsKeyframe(data, { kind: 'camera', id }, time)) {
    return setKeyframe(data, createDirectorStageCameraKeyframe({ ...evaluateCameraAtTime(data, camera, time), ...patch }, time))
  }
  return updateDirectorStageCamera(data, id, patch)
}

export function updateStage(data: DirectorStageData, patch: Partial<DirectorStageSettings>): DirectorStageData {
  // The panorama is taken out and put back only if there is one, so a patch with an undefined
  // panorama removes the field instead of storing undefined.
  const { panorama, ...stage } = { ...data.stage, ...patch }
  const updated = { ...data, stage: { ...stage, ...(panorama && { panorama }) } }
  // The grid and snapping are aids for editing, so changing only these leaves earlier captures
  // valid.
  return holdsOnly(patch, ['gridVisible', 'snapToGrid']) ? updated : touchDirectorStageCameras(updated)
}

export const appendObject = (data: DirectorStageData, object: DirectorStageObject) =>
  updateDirectorStageActiveSceneObjects(data, [...data.objects, object])

export const appendCamera = (data: DirectorStageData, camera: DirectorStageCamera) =>
  activateCamera({ ...data, cameras: [...data.cameras, camera] }, camera.id)

/**
 * Leaves the field out altogether when there is no id, so that no key with an undefined value
 * remains.
 */
export function activateCamera({ activeCameraId: _former, ...data }: DirectorStageData, id: string | undefined): DirectorStageData {
  return id ? { ...data, activeCameraId: id } : data
}

export function autoColorActors(data: DirectorStageData): DirectorStageData {
  // Counts actors only: for actor, prop, actor the palettes are 0 and 1.
  let index = 0
  const objects = data.objects.map((object) => (object.kind === 'actor' ? { ...object, palette: actorPaletteAt(index++) } : object))
  return updateDirectorStageActiveSceneObjects(data, objects)
}

/** A copied object moves beside the original, never inside it. */
export function copyKeyframes(data: DirectorStageData, source: StageTarget, copyId: string): DirectorStageData {
  const { keyframes } = data.timeline
  // Each copy needs its own id and the new target's. The target itself is not added here, so the
  // result must also go through appendObject or appendCamera before it is committed.
  const copies = keyframesOf(keyframes, source).map((keyframe) => ({
    ...keyframe,
    ...(keyframe.kind === 'object' && { transform: moveAside(keyframe.transform) }),
    id: createDirectorStageId('stage_keyframe'),
    targetId: copyId,
  }))
  return withTimeline(data, { keyframes: [...keyframes, ...copies] })
}

export function deleteTarget(data: DirectorStageData, target: StageTarget): DirectorStageData {
  // Keyframes refer to their target by id, so they leave together with it.
  const rest = withTimeline(data, { keyframes: data.timeline.keyframes.filter((keyframe) => !isKeyframeOf(keyframe, target)) })
  const stays = ({ id }: { id: string }) => id !== target.id
  if (target.kind === 'object') return updateDirectorStageActiveSceneObjects(rest, data.objects.filter(stays))
  const captures = data.captures.filter(({ cameraId }) => cameraId !== target.id)
  // The view stays with its camera unless that is the one deleted; then no camera is active.
  return activateCamera(
    { ...rest, cameras: data.cameras.filter(stays), captures },
    data.activeCameraId === target.id ? undefined : data.activeCameraId,
  )
}

/**
 * Any timeline change may move what a camera sees, so the cameras are always touched here. Copying
 * and deleting use withTimeline directly and leave that to their next step.
 */
export const updateTimeline = (data: DirectorStageData, patch: Partial<DirectorStageTimeline>) =>
  touchDirectorStageCameras(withTimeline(data, patch))

export const setKeyframe = (data: DirectorStageData, keyframe: DirectorStageKeyframe) =>
  updateTimeline(data, { keyframes: upsertTimelineKeyframe(data.timeline.keyframes, keyframe) })

/**
 * Other targets keep theirs. The new keyframes are taken as they are, so they must already carry
 * the target's id.
 */
export function replaceKeyframes(
  data: DirectorStageData,
  target: StageTarget,
  keyframes: readonly DirectorStageKeyframe[],
): DirectorStageData {
  return updateTimeline(data, {
    keyframes: [...data.timeline.keyframes.filter((keyframe) => !isKeyframeOf(keyframe, target)), ...keyframes],
  })
}

/** Keyframes beyond the new end move onto it, where the last of each target remains. */
export function updateTimelineDuration(data: DirectorStageData, seconds: number): DirectorStageData {
  // Keeps the length between 1 and 60 seconds: 90 becomes 60, and 0.4 becomes 1.
  const duration = clamp(numberOr(seconds, 10), 1, 60)
  const limited = data.timeline.keyframes.map((keyframe) => ({ ...keyframe, time: Math.min(keyframe.time, duration) }))
  // Inserted again one by one in time order, so that of keyframes at 8 s and 10 s, both moved to a
  // new end of 6 s, the later one replaces the earlier.
  return updateTimeline(data, { duration, keyframes: limited.reduce<DirectorStageKeyframe[]>(upsertTimelineKeyframe, []) })
}

function withTimeline(data: DirectorStageData, patch: Partial<DirectorStageTimeline>): DirectorStageData {
  const timeline = { ...data.timeline, ...patch }
  // Sorts into a new array, and keyframes with equal times keep their order.
  return { ...data, timeline: { ...timeline, keyframes: timeline.keyframes.toSorted((first, second) => first.time - second.time) } }
}

/**
 * After the start a change makes a keyframe even if the target has none yet. At 0 it does so only
 * where one exists already, and otherwise changes the stored values.
 */
const editsKeyframe = (data: DirectorStageData, { kind, id }: StageTarget, time: number) =>
  time > 0 || hasTimelineKeyframeAtTime(data.timeline.keyframes, kind, id, time)

/**
 * True for an empty patch too, as there is no field to object to.
 */
const holdsOnly = (patch: object, fields: readonly string[]) => Object.keys(patch).every((field) => fields.includes(field))
