/*
 * Turns a path drawn on the ground, or a named camera move, into keyframes. A drawn path is
 * thinned, has its corners rounded, is cut to the length that the speed limit allows and is
 * divided into even steps; these are then spread evenly over the duration, which gives a steady
 * speed. A named move needs only a start and an end keyframe. The keyframes are returned to the
 * caller, and putting them on a timeline is left to it.
 */
import { clamp } from '../../record-reading'
import type {
  DirectorStageCamera,
  DirectorStageCameraKeyframe,
  DirectorStageObject,
  DirectorStageObjectKeyframe,
  Vector3,
} from './director-stage'
import { createDirectorStageCameraKeyframe, createDirectorStageObjectKeyframe } from './director-stage-editing'
import { faceMovementDirection, interpolateVector } from './director-stage-evaluation'

export const DIRECTOR_STAGE_CAMERA_MOTION_PRESETS = [
  'push_in',
  'pull_out',
  'truck_left',
  'truck_right',
  'orbit_left',
  'orbit_right',
] as const
export type DirectorStageCameraMotionPreset = (typeof DIRECTOR_STAGE_CAMERA_MOTION_PRESETS)[number]

export interface DirectorStageMotionPathPlan {
  /** Evenly spaced along the path. */
  points: Vector3[]
  /**
   * Length in metres after smoothing, which can be shorter than the line as drawn.
   */
  requestedDistance: number
  /**
   * The length that the points really cover: the requested one or the limit, whichever is smaller.
   */
  effectiveDistance: number
  /** The path was too long for the timeline and is cut short. */
  clipped: boolean
  /**
   * The limit for this kind of target, not the speed that the plan results in.
   */
  maximumMetersPerSecond: number
}

const MAXIMUM_METERS_PER_SECOND = { camera: 3, object: 1.4 }
/**
 * Keeps the limit above zero for a duration of 0, so a plan still has some length.
 */
const SHORTEST_DURATION_SECONDS = 0.01
const DISTINCT_POINT_METERS = 0.08
const POINT_SPACING_METERS = 0.35
const NEGLIGIBLE_METERS = 0.0001
/**
 * Each pass doubles the number of points: 3 become 6, then 12.
 */
const CORNER_CUTS = 2
const ORBIT_ANGLE = Math.PI / 4

/** Moves an actor or a set piece along a path drawn on the ground, over the whole timeline; empty for too short a path. */
export function createDirectorStageObjectPathKeyframes(
  object: DirectorStageObject,
  drawnPoints: readonly Vector3[],
  duration: number,
): DirectorStageObjectKeyframe[] {
  const { points } = createDirectorStageMotionPathPlan(drawnPoints, duration, 'object')
  return spreadOverTimeline(points, duration, (point, time, isLast) => {
    // Only x and z come from the drawing; the object keeps its own height.
    const transform = { ...object.transform, position: [point[0], object.transform.position[1], point[2]] as const }
    // The rotation isn't set on the way, because evaluation turns a walking actor toward its next
    // point.
    if (!isLast) return createDirectorStageObjectKeyframe({ ...object, transform, pose: 'walk' }, time)
    // Whoever has arrived goes on looking where it went.
    const arrived = faceMovementDirection(transform, points.at(-2) ?? point, point, 'walk')
    // A standing actor isn't turned by evaluation, so its final direction has to be stored. That
    // is why the turn above is worked out with "walk" although the keyframe says "stand".
    return createDirectorStageObjectKeyframe({ ...object, transform: arrived, pose: 'stand' }, time)
  })
}

/** The camera keeps its height and goes on looking at the same point. */
export function createDirectorStageCameraPathKeyframes(
  camera: DirectorStageCamera,
  drawnPoints: readonly Vector3[],
  duration: number,
): DirectorStageCameraKeyframe[] {
  const { points } = createDirectorStageMotionPathPlan(drawnPoints, duration, 'camera')
  return spreadOverTimeline(points, duration, ([x, , z], time) =>
    createDirectorStageCameraKeyframe({ ...camera, position: [x, camera.position[1], z] }, time),
  )
}

export function createDirectorStageCameraMotionKeyframes(
  camera: DirectorStageCamera,
  duration: number,
  preset: DirectorStageCameraMotionPreset,
): [DirectorStageCameraKeyframe, DirectorStageCameraKeyframe] {
  const moved = { ...camera, ...moveCamera(camera, preset) }
  return [createDirectorStageCameraKeyframe(camera, 0), createDirectorStageCameraKeyframe(moved, duration)]
}

/** Plans a drawn path at a speed that an actor or a camera can keep up for the duration. */
export function createDirectorStageMotionPathPlan(
  drawnPoints: readonly Vector3[],
  duration: number,
  targetKind: 'object' | 'camera',
  maximumPoints = 48,
): DirectorStageMotionPathPlan {
  // Smoothing keeps up to four times the points, so that the second resampling follows a finer
  // curve than it returns.
  const path = smoothDirectorStageMotionPath(drawnPoints, maximumPoints * 4)
  const requestedDistance = motionPathDistance(path)
  const maximumMetersPerSecond = MAXIMUM_METERS_PER_SECOND[targetKind]
  // In 5 seconds an object gets 7 metres and a camera 15. Of a 10 metre path an object therefore
  // walks the first 7, and the rest is dropped.
  const limit = Math.max(SHORTEST_DURATION_SECONDS, duration) * maximumMetersPerSecond
  const clipped = requestedDistance > limit
  const effectiveDistance = clipped ? limit : requestedDistance
  const points = resampleMotionPath(path, effectiveDistance, maximumPoints)
  return { points, requestedDistance, effectiveDistance, clipped, maximumMetersPerSecond }
}

export function smoothDirectorStageMotionPath(drawnPoints: readonly Vector3[], maximumPoints = 48): Vector3[] {
  let path = dropNearPoints(drawnPoints)
  // No point or a single one makes no path, and spreadOverTimeline then returns no keyframes.
  if (path.length < 2) return path
  // Two points form a straight line without a corner to cut.
  for (let cut = 0; cut < CORNER_CUTS && path.length > 2; cut += 1) path = cutCorners(path)
  const length = motionPathDistance(path)
  return length <= NEGLIGIBLE_METERS ? path.slice(0, 1) : resampleMotionPath(path, length, maximumPoints)
}

/** Points evenly spaced along the first metres of a path. */
function resampleMotionPath(path: readonly Vector3[], length: number, maximumPoints: number): Vector3[] {
  const segments = listSegments(path)
  const last = segments.at(-1)
  if (!last || length <= NEGLIGIBLE_METERS) return [...path]
  // One metre gives 4 points, rounding up so that steps don't exceed the spacing. Once the maximum
  // is reached, the steps grow longer instead. The maximum has to be at least 2, as count - 1 is a
  // divisor below.
  const count = Math.min(maximumPoints, Math.max(2, Math.ceil(length / POINT_SPACING_METERS) + 1))
  return Array.from({ length: count }, (_, sample) => {
    const distance = (length * sample) / (count - 1)
    // Takes the first segment whose end reaches the distance; the last one serves when rounding
    // puts the final sample just past the end.
    const segment = segments.find(({ start, length: reach }) => start + reach >= distance) ?? last
    // The lower bound avoids dividing by zero in a segment without length, and the clamp keeps the
    // sample on its segment.
    const progress = clamp((distance - segment.start) / Math.max(NEGLIGIBLE_METERS, segment.length), 0, 1)
    return interpolateVector(segment.from, segment.to, progress)
  })
}

function motionPathDistance(path: readonly Vector3[]): number {
  return listSegments(path).reduce((total, segment) => total + segment.length, 0)
}

export function vectorDistance(from: Vector3, to: Vector3): number {
  return Math.hypot(to[0] - from[0], to[1] - from[1], to[2] - from[2])
}

/** Scaled to length 1; a vector without a direction gives the fallback. */
function normalizeVector(vector: Vector3, fallback: Vector3): Vector3 {
  const length = Math.hypot(...vector)
  return length <= NEGLIGIBLE_METERS ? fallback : [vector[0] / length, vector[1] / length, vector[2] / length]
}

function addScaledVector(point: Vector3, direction: Vector3, factor: number): Vector3 {
  return [point[0] + direction[0] * factor, point[1] + direction[1] * factor, point[2] + direction[2] * factor]
}

function spreadOverTimeline<K>(
  points: readonly Vector3[],
  duration: number,
  createKeyframe: (point: Vector3, time: number, isLast: boolean) => K,
): K[] {
  const last = points.length - 1
  // One point would divide by zero below and describes no movement anyway.
  if (last < 1) return []
  // Four points over 6 seconds stand at 0, 2, 4 and 6, so the last lands exactly on the duration.
  return points.map((point, index) => createKeyframe(point, (duration * index) / last, index === last))
}

function moveCamera(
  { position, target }: DirectorStageCamera,
  preset: DirectorStageCameraMotionPreset,
): { position: Vector3; target: Vector3 } {
  // A camera standing on its target has no direction and is taken to look along negative z.
  const forward = normalizeVector(addScaledVector(target, position, -1), [0, 0, -1])
  // The move grows with the distance to the target, within bounds: 5 metres away gives 1.4, while
  // 2 gives the minimum of 0.8 and 20 the maximum of 3.
  const travel = clamp(0.28 * Math.max(1, vectorDistance(position, target)), 0.8, 3)
  // The camera's right; a camera that looks straight up or down has x there.
  const side = normalizeVector([-forward[2], 0, forward[0]], [1, 0, 0])
  // Position and target shift together, so the viewing direction stays the same.
  const truck = (distance: number) => ({
    position: addScaledVector(position, side, distance),
    target: addScaledVector(target, side, distance),
  })
  switch (preset) {
    case 'push_in':
      return { position: addScaledVector(position, forward, travel), target }
    case 'pull_out':
      return { position: addScaledVector(position, forward, -travel), target }
    case 'truck_right':
      return truck(travel)
    case 'truck_left':
      return truck(-travel)
    case 'orbit_right':
      // The negative angle goes right: from [0, 0, 5] around the origin the camera comes to about
      // [3.54, 0, 3.54].
      return { position: orbit(position, target, -ORBIT_ANGLE), target }
    case 'orbit_left':
      return { position: orbit(position, target, ORBIT_ANGLE), target }
  }
}

/**
 * Rotates about the vertical axis through the target, so height and distance from the target are
 * kept.
 */
function orbit(position: Vector3, target: Vector3, angle: number): Vector3 {
  const x = position[0] - target[0]
  const z = position[2] - target[2]
  return [target[0] + x * Math.cos(angle) - z * Math.sin(angle), position[1], target[2] + x * Math.sin(angle) + z * Math.cos(angle)]
}

/** Measured from the last point kept, so that a slowly drawn path isn't dropped point by point. */
function dropNearPoints(points: readonly Vector3[]): Vector3[] {
  const kept: Vector3[] = []
  for (const point of points) {
    const previous = kept.at(-1)
    if (!previous || vectorDistance(previous, point) >= DISTINCT_POINT_METERS) kept.push(point)
  }
  return kept
}

function cutCorners(path: readonly Vector3[]): Vector3[] {
  // Replaces each corner with two points, a quarter of a segment before and after it.
  const corners = listSegments(path).flatMap(({ from, to }) => [interpolateVector(from, to, 0.25), interpolateVector(from, to, 0.75)])
  // The ends are put back, since the cut points alone would start a quarter into the first segment
  // and stop short of the last point.
  return [...path.slice(0, 1), ...corners, ...path.slice(-1)]
}

function listSegments(path: readonly Vector3[]): { from: Vector3; to: Vector3; start: number; length: number }[] {
  // Running distance from the beginning of the path, which lets resampling find the segment for a
  // given distance.
  let start = 0
  return path.slice(1).map((to, index) => {
    // The slice begins at the second point, so the same index in the full path is the point before
    // it.
    const from = path[index] ?? to
    const segment = { from, to, start, length: vectorDistance(from, to) }
    start += segment.length
    return segment
  })
}
