/*
 * Works out how a stage looks at one second of its timeline. Each object or camera picks its own
 * keyframes, finds those around the time, and then blends between two of them or holds one; before
 * its first keyframe it starts from its own stored state. Walking and running actors are turned
 * toward their travel afterwards, which overrides the blended yaw. The input is left unchanged and
 * new objects are returned where something differs. Keyframes have to be in time order, because
 * neighbours are taken by their place in the list.
 */
import { clamp } from '../../record-reading'
import type {
  DirectorStageCamera,
  DirectorStageCameraKeyframe,
  DirectorStageCameraPose,
  DirectorStageData,
  DirectorStageKeyframe,
  DirectorStageObject,
  DirectorStageTransform,
  Vector3,
} from './director-stage'
import type { DirectorStagePosePreset } from './director-stage-presets'

/**
 * With less travel than this the direction is mostly noise, and with none Math.atan2 would give 0
 * and snap the actor round.
 */
const MINIMUM_TRAVEL_METERS = 0.001
const FULL_TURN = Math.PI * 2

/** The stage with every object and camera placed as it is at that second of the timeline. */
export function evaluateDirectorStageDataAtTime(data: DirectorStageData, time: number): DirectorStageData {
  // Only this entry point clamps; the functions for one object or camera take the time as given.
  const clampedTime = clamp(time, 0, data.timeline.duration)
  return {
    ...data,
    objects: data.objects.map((object) => evaluateObjectAtTime(data, object, clampedTime)),
    cameras: data.cameras.map((camera) => evaluateCameraAtTime(data, camera, clampedTime)),
  }
}

export function evaluateObjectAtTime(data: DirectorStageData, object: DirectorStageObject, time: number): DirectorStageObject {
  const { previous, current, next } = findKeyframes(listKeyframes(data, 'object', object.id), time)
  if (!current) {
    if (!next) return object
    // Reached for a time below zero; dividing by a keyframe time of 0 is avoided here.
    if (next.time <= 0) return { ...object, transform: next.transform, pose: next.pose }
    // The object's own transform acts as a keyframe at second 0: with the first keyframe at 4,
    // second 2 gives a progress of 0.5. Its own pose lasts until that keyframe is reached.
    const transform = interpolateTransform(object.transform, next.transform, time / next.time)
    const from = object.transform.position
    return { ...object, transform: faceMovementDirection(transform, from, next.transform.position, object.pose) }
  }
  // Poses aren't blended; the one of the last keyframe reached holds until the next.
  const { pose } = current
  const from = current.transform.position
  if (next && current.time < time) {
    const transform = interpolateTransform(current.transform, next.transform, progressBetween(current, next, time))
    return { ...object, pose, transform: faceMovementDirection(transform, from, next.transform.position, pose) }
  }
  // At rest on a keyframe, an actor looks where it goes next, or where it came from.
  if (next) return { ...object, pose, transform: faceMovementDirection(current.transform, from, next.transform.position, pose) }
  // A lone keyframe has no previous one, so start equals from, the distance is zero and the stored
  // rotation stays.
  const start = previous?.transform.position ?? from
  return { ...object, pose, transform: faceMovementDirection(current.transform, start, from, pose) }
}

export function evaluateCameraAtTime(data: DirectorStageData, camera: DirectorStageCamera, time: number): DirectorStageCamera {
  const { current, next } = findKeyframes(listKeyframes(data, 'camera', camera.id), time)
  if (!current) {
    if (!next) return camera
    // The camera's own view likewise counts as second 0; name, aspect ratio and the like stay
    // those of the camera.
    return { ...camera, ...(next.time <= 0 ? cameraViewFromKeyframe(next) : interpolateCameraPose(camera, next, time / next.time)) }
  }
  if (!next || current.time >= time) return { ...camera, ...cameraViewFromKeyframe(current) }
  return { ...camera, ...interpolateCameraPose(current, next, progressBetween(current, next, time)) }
}

/**
 * The time that an object's animated pose is played to. Walkers and runners stop with their last keyframe, or they
 * would go on the spot.
 */
export function getDirectorStageObjectPoseTime(data: DirectorStageData, objectId: string, time: number): number {
  const object = data.objects.find(({ id }) => id === objectId)
  // The pose is the one at that time, so an actor that has switched from walking to standing gets
  // the full time again.
  if (!object || !isTravelPose(evaluateObjectAtTime(data, object, time).pose)) return time
  // A walker without keyframes goes nowhere, so its animation is held at 0.
  return Math.min(time, listKeyframes(data, 'object', objectId).at(-1)?.time ?? 0)
}

function interpolateTransform(from: DirectorStageTransform, to: DirectorStageTransform, progress: number): DirectorStageTransform {
  return {
    position: interpolateVector(from.position, to.position, progress),
    rotation: [
      interpolateAngle(from.rotation[0], to.rotation[0], progress),
      interpolateAngle(from.rotation[1], to.rotation[1], progress),
      interpolateAngle(from.rotation[2], to.rotation[2], progress),
    ],
    scale: interpolateVector(from.scale, to.scale, progress),
  }
}

/** Turns a walking or running actor toward where it goes. */
export function faceMovementDirection(
  transform: DirectorStageTransform,
  from: Vector3,
  to: Vector3,
  pose: DirectorStagePosePreset,
): DirectorStageTransform {
  // Height is left out, so an actor that only rises isn't turned.
  const dx = to[0] - from[0]
  const dz = to[2] - from[2]
  if (!isTravelPose(pose) || Math.hypot(dx, dz) < MINIMUM_TRAVEL_METERS) return transform
  // Yaw 0 faces positive z and a quarter turn faces positive x, hence dx before dz. Tilt on the
  // other axes is kept.
  return { ...transform, rotation: [transform.rotation[0], Math.atan2(dx, dz), transform.rotation[2]] }
}

export function interpolateVector(from: Vector3, to: Vector3, progress: number): Vector3 {
  return [from[0] + (to[0] - from[0]) * progress, from[1] + (to[1] - from[1]) * progress, from[2] + (to[2] - from[2]) * progress]
}

/** Goes the shorter way round. */
export function interpolateAngle(from: number, to: number, progress: number): number {
  // The remainder keeps its sign and is less than a full turn either way. From 0 to 4.71 exceeds
  // half a turn, so a full turn is taken off and the angle goes by -1.57 instead.
  const difference = (to - from) % FULL_TURN
  const excess = Math.abs(difference) > Math.PI ? Math.sign(difference) * FULL_TURN : 0
  return from + (difference - excess) * progress
}

/**
 * Picks the view alone: spreading a whole keyframe over a camera would replace the camera's id
 * with the keyframe's.
 */
function cameraViewFromKeyframe({ position, target, roll, fov }: DirectorStageCameraKeyframe): DirectorStageCameraPose {
  return { position, target, roll, fov }
}

function interpolateCameraPose(from: DirectorStageCameraPose, to: DirectorStageCameraPose, progress: number): DirectorStageCameraPose {
  return {
    position: interpolateVector(from.position, to.position, progress),
    target: interpolateVector(from.target, to.target, progress),
    roll: interpolateAngle(from.roll, to.roll, progress),
    fov: from.fov + (to.fov - from.fov) * progress,
  }
}

function isTravelPose(pose: DirectorStagePosePreset): boolean {
  return pose === 'walk' || pose === 'run'
}

function listKeyframes<K extends DirectorStageKeyframe['kind']>(
  data: DirectorStageData,
  kind: K,
  targetId: string,
): Extract<DirectorStageKeyframe, { kind: K }>[] {
  // Filtering keeps the timeline's order, which findKeyframes relies on.
  return data.timeline.keyframes.filter(
    (keyframe): keyframe is Extract<DirectorStageKeyframe, { kind: K }> => keyframe.kind === kind && keyframe.targetId === targetId,
  )
}

/** The last keyframe reached at that time, and its neighbours. */
function findKeyframes<K extends DirectorStageKeyframe>(keyframes: readonly K[], time: number) {
  // Of several keyframes at one time the last wins. Before the first the index is -1, which leaves
  // current undefined and makes next the first keyframe.
  const index = keyframes.findLastIndex((keyframe) => keyframe.time <= time)
  return { previous: keyframes[index - 1], current: keyframes[index], next: keyframes[index + 1] }
}

function progressBetween(from: DirectorStageKeyframe, to: DirectorStageKeyframe, time: number): number {
  // The lower bound keeps keyframes at practically the same time from dividing by zero.
  return (time - from.time) / Math.max(to.time - from.time, 0.001)
}
