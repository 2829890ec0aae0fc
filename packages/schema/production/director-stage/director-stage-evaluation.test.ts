/*
 * Checks what the timeline makes of objects and cameras at a given second, and what markers,
 * camera states, preview states, capture sizes and output nodes are derived from a stage. Raw data
 * goes through normalizeDirectorStageData first, so the fixtures name only what matters to a case
 * and expected values also rest on the defaults filled in there. The walker stages are shared
 * constants that several tests read. Tables of cases are looped over to register one test for each
 * row.
 */
import { expect, test } from 'vitest'
import { type DirectorStageData, normalizeDirectorStageData, type Vector3 } from './director-stage'
import { evaluateDirectorStageDataAtTime, getDirectorStageObjectPoseTime, interpolateAngle } from './director-stage-evaluation'
import {
  createDirectorStageSpatialGuideDescription,
  directorStageObjectAnnotation,
  directorStageObjectMarker,
} from './director-stage-markers'
import {
  createDirectorStageCameraState,
  createDirectorStagePreviewState,
  directorStageCaptureSize,
  isDirectorStageCanonicalCameraOutput,
} from './director-stage-output'

interface Stop {
  time: number
  position: Vector3
  pose?: string
  yaw?: number
}

/**
 * A yaw of 1 radian matches none of the travel directions used here (0 and a quarter turn), so a
 * result of 1 proves that the stored rotation was kept and any other that the actor was turned.
 */
const stageWithWalker = (pose: string, ...stops: Stop[]) =>
  normalizeDirectorStageData({
    objects: [{ id: 'a', name: 'Ann', pose }],
    cameras: [{ id: 'cam', name: 'Cam', fov: 60 }],
    timeline: {
      keyframes: stops.map(({ time, position, pose: stopPose = pose, yaw = 1 }, index) => {
        return { id: `k${index}`, kind: 'object', targetId: 'a', time, pose: stopPose, transform: { position, rotation: [0, yaw, 0] } }
      }),
    },
  })
/**
 * Goes through the entry point for the whole stage, so the clamping of the time is covered as
 * well.
 */
const poseAt = (stage: DirectorStageData, time: number) => {
  const [object] = evaluateDirectorStageDataAtTime(stage, time).objects
  return { position: object?.transform.position, yaw: object?.transform.rotation[1], pose: object?.pose }
}

/**
 * The actor has no position of its own here and is expected halfway, at x 2, at second 2, so its
 * base place is the origin.
 */
const lone = stageWithWalker('walk', { time: 4, position: [4, 0, 0] })
const path = stageWithWalker('walk', { time: 0, position: [0, 0, 0] }, { time: 10, position: [0, 0, 10], pose: 'stand' })
/**
 * Only the height changes, so there is no direction on the ground to face and the yaw is blended
 * from 0 to 1.
 */
const lift = stageWithWalker('run', { time: 0, position: [0, 0, 0], yaw: 0 }, { time: 10, position: [0, 4, 0] })
/**
 * Two keyframes at second 5 make the actor jump from x 0 to x 9 without a blend.
 */
const cut = stageWithWalker(
  'walk',
  { time: 0, position: [0, 0, 0] },
  { time: 5, position: [0, 0, 5] },
  { time: 5, position: [9, 0, 5] },
  { time: 8, position: [9, 0, 8] },
)
/**
 * Seconds 100 and -5 lie off the timeline and are clamped to it. At second 10 the path's pose is
 * "stand", which isn't turned toward the travel, so the stored yaw of 1 comes back.
 */
const moments = [
  {
    name: 'walks from its base place to its first keyframe',
    stage: lone,
    time: 2,
    expected: { position: [2, 0, 0], yaw: Math.PI / 2, pose: 'walk' },
  },
  { name: 'holds a lone keyframe with its own rotation', stage: lone, time: 100, expected: { position: [4, 0, 0], yaw: 1, pose: 'walk' } },
  { name: 'faces its travel between keyframes', stage: path, time: 5, expected: { position: [0, 0, 5], yaw: 0, pose: 'walk' } },
  { name: 'faces its travel on a keyframe', stage: path, time: -5, expected: { position: [0, 0, 0], yaw: 0, pose: 'walk' } },
  { name: 'stands as stored at the end', stage: path, time: 10, expected: { position: [0, 0, 10], yaw: 1, pose: 'stand' } },
  { name: 'turns gradually when it only rises', stage: lift, time: 5, expected: { position: [0, 2, 0], yaw: 0.5, pose: 'run' } },
  {
    name: 'goes on from the later of two keyframes at one time',
    stage: cut,
    time: 5,
    expected: { position: [9, 0, 5], yaw: 0, pose: 'walk' },
  },
]
for (const { name, stage, time, expected } of moments) {
  test(`an actor ${name}`, () => expect(poseAt(stage, time)).toEqual(expected))
}

test('an angle goes the shorter way round', () => {
  // From 3 to -3 is a step of -6 the long way but only about 0.28 across the half turn, so the
  // middle is 3 + 0.14. The result may pass Math.PI, as it isn't wrapped.
  expect(interpolateAngle(3, -3, 0.5)).toBeCloseTo(Math.PI)
  expect(interpolateAngle(-3, 3, 0.5)).toBeCloseTo(-Math.PI)
  expect(interpolateAngle(0, 2, 0.25)).toBe(0.5)
})

test('a camera blends from its own view to its first keyframe and holds the last one', () => {
  const keyframes = [{ id: 'k', kind: 'camera', targetId: 'cam', time: 4, fov: 20, position: [0, 0, 4], target: [0, 0, 0] }]
  const stage = normalizeDirectorStageData({ cameras: [{ id: 'cam', name: 'Cam', fov: 60, position: [0, 0, 0] }], timeline: { keyframes } })
  const viewAt = (time: number) => evaluateDirectorStageDataAtTime(stage, time).cameras[0]
  // A quarter of the way to second 4: fov 60 - 40 / 4 = 50. The target height of 0.75 comes from a
  // default of 1 blended toward 0.
  expect(viewAt(1)).toMatchObject({ fov: 50, position: [0, 0, 1], target: [0, 0.75, 0], name: 'Cam' })
  expect(viewAt(9)).toMatchObject({ fov: 20, position: [0, 0, 4] })
})

test('a walker stops pacing with its last keyframe, an idle actor never rests', () => {
  // The last keyframe is at second 4, so second 9 still gives 4; without keyframes a walker stays
  // at 0.
  expect([2, 4, 9].map((time) => getDirectorStageObjectPoseTime(lone, 'a', time))).toEqual([2, 4, 4])
  expect(getDirectorStageObjectPoseTime(stageWithWalker('walk'), 'a', 3)).toBe(0)
  expect(getDirectorStageObjectPoseTime(stageWithWalker('fight'), 'a', 3)).toBe(3)
})

test('markers count hidden objects, and the guide describes only visible actors', () => {
  const { objects } = normalizeDirectorStageData({
    objects: [
      { id: 'ann', name: 'Ann', visible: false },
      { id: 'bo', name: 'Bo', actorPreset: 'teen' },
      { id: 'box', name: ' Box\n', kind: 'primitive' },
    ],
  })
  // Ann is hidden yet keeps A1, so hiding someone doesn't renumber the others. Set pieces have a
  // count of their own.
  expect(['ann', 'bo', 'box', 'x'].map((id) => directorStageObjectMarker(objects, id))).toEqual(['A1', 'A2', 'O1', ''])
  expect(createDirectorStageSpatialGuideDescription(objects)).toBe('Spatial actor marker map: A2 = "Bo" (teenager).')
  expect(createDirectorStageSpatialGuideDescription(objects.slice(2))).toBe('')
  expect(objects.map((object) => directorStageObjectAnnotation(objects, object))).toEqual(['A1 Ann', 'A2 Bo', 'O1 Box'])
})

test('a camera state tells views and times apart, and a posed camera without keyframes from nothing', () => {
  const [camera] = lone.cameras
  const [posed] = evaluateDirectorStageDataAtTime(lone, 0).cameras
  // Also narrows both values for the type checker, since the first element of an array may be
  // undefined.
  if (!camera || !posed) throw new Error('No camera')
  // The stage has keyframes for the actor only, so evaluating leaves the camera as it is, and
  // leaving out the time has to equal second 0.
  expect(createDirectorStageCameraState(posed, 0)).toBe(createDirectorStageCameraState(camera))
  expect(createDirectorStageCameraState(camera, 1)).not.toBe(createDirectorStageCameraState(camera))
  expect(createDirectorStageCameraState({ ...camera, roll: 0.1 })).not.toBe(createDirectorStageCameraState(camera))
})

test('a preview state changes with the picture, not with the world or the grid', () => {
  // Each call changes only the given top-level fields of the same stage, so any difference in
  // state comes from them.
  const state = (changes: object) => createDirectorStagePreviewState({ ...lone, ...changes }, 'cam')
  expect(state({ worldId: 'w', stage: { ...lone.stage, gridVisible: false } })).toBe(state({}))
  expect(state({ objects: [] })).not.toBe(state({}))
  expect(state({ timeline: { ...lone.timeline, keyframes: [] } })).not.toBe(state({}))
  expect(JSON.parse(state({}))).toMatchObject({ objects: [{ id: 'a', visible: true }] })
})

/**
 * The limit applies to the longer side, whichever it is. For 21:9 the height works out at 822.86
 * and is expected as 822, not rounded to the nearest pixel.
 */
const sizes = [
  { id: '16:9', largest: 1920, expected: { width: 1920, height: 1080 } },
  { id: '9:16', largest: 1280, expected: { width: 720, height: 1280 } },
  { id: '21:9', largest: 1920, expected: { width: 1920, height: 822 } },
] as const
for (const { id, largest, expected } of sizes) {
  test(`a ${id} capture fits into ${largest} pixels`, () => expect(directorStageCaptureSize(id, largest)).toEqual(expected))
}

const outputs = [
  { name: 'that names itself', named: 'out', expected: true },
  { name: 'of an older capture, which names none', named: undefined, expected: true },
  { name: 'copied from another', named: 'other', expected: false },
]
for (const { name, named, expected } of outputs) {
  test(`an image node ${name} ${expected ? 'takes' : 'never takes'} new captures`, () => {
    const source = { sourceKind: 'director_stage', directorStageWindowId: 'stage', cameraId: 'cam', directorStageOutputWindowId: named }
    expect(isDirectorStageCanonicalCameraOutput(source, 'out', 'stage', 'cam')).toBe(expected)
    // Another camera is refused whatever output the node names.
    expect(isDirectorStageCanonicalCameraOutput(source, 'out', 'stage', 'cam 2')).toBe(false)
  })
}
