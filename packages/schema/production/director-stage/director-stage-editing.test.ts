import { expect, test } from 'vitest'
import { normalizeDirectorStageData, type Vector3 } from './director-stage'
import {
  createDirectorStageCamera,
  createDirectorStageObject,
  duplicateDirectorStageData,
  hasTimelineKeyframeAtTime,
  updateDirectorStageActiveSceneObjects,
} from './director-stage-editing'
import {
  createDirectorStageCameraMotionKeyframes,
  createDirectorStageCameraPathKeyframes,
  createDirectorStageMotionPathPlan,
  createDirectorStageObjectPathKeyframes,
  type DirectorStageCameraMotionPreset,
} from './director-stage-motion'

const camera = (position: Vector3, target: Vector3 = [0, 0, 0]) => createDirectorStageCamera({ position, target, fov: 10, roll: 4 }, 'Cam')
const straightPath: Vector3[] = [
  [0, 0, 0],
  [0, 0, 10],
]

test('new objects stand in rows of four, new cameras within their limits', () => {
  const places = [0, 3, 5].map((index) => createDirectorStageObject('actor', 'teen', index, 'x').transform.position)
  expect(places).toEqual([
    [-2.25, 0, 0],
    [2.25, 0, 0],
    [-0.75, 0, 1.5],
  ])
  expect(camera([0, 0, 0])).toMatchObject({ fov: 15, roll: Math.PI, aspectRatioId: '16:9' })
})

test('an actor walks a path over the whole timeline as far as its speed allows, at its own height', () => {
  const actor = createDirectorStageObject('actor', 'teen', 0, 'x')
  const raised = { ...actor, transform: { ...actor.transform, position: [0, 2, 0] as const, rotation: [0, 2, 0] as const } }
  const keyframes = createDirectorStageObjectPathKeyframes(raised, straightPath, 5)
  expect(keyframes).toHaveLength(21)
  expect(keyframes[1]?.time).toBe(0.25)
  expect(keyframes.map(({ pose }) => pose).lastIndexOf('walk')).toBe(19)
  const end = keyframes.at(-1)
  expect(end).toMatchObject({ time: 5, pose: 'stand', transform: { rotation: [0, 0, 0] } })
  expect(end?.transform.position.map((value) => Number(value.toFixed(6)))).toEqual([0, 2, 7])
  expect(createDirectorStageCameraPathKeyframes(camera([0, 3, 0]), straightPath, 5)).toHaveLength(30)
})

const strokes = [
  { name: 'a dot moves nothing', step: 0.001, count: 40, distance: 0 },
  { name: 'a slow stroke counts as a whole', step: 0.04, count: 101, distance: 4 },
]
for (const { name, step, count, distance } of strokes) {
  test(name, () => {
    const points = Array.from({ length: count }, (_, index): Vector3 => [index * step, 0, 0])
    const plan = createDirectorStageMotionPathPlan(points, 0.5, 'object')
    expect(plan.requestedDistance).toBeCloseTo(distance, 1)
    expect(plan.clipped).toBe(distance > 0)
    expect(plan.points.length > 1).toBe(distance > 0)
  })
}

const moves: { preset: DirectorStageCameraMotionPreset; from: Vector3; to: Vector3; target: Vector3 }[] = [
  { preset: 'push_in', from: [0, 0, 10], to: [0, 0, 7.2], target: [0, 0, 0] },
  { preset: 'pull_out', from: [0, 0, 2], to: [0, 0, 2.8], target: [0, 0, 0] },
  { preset: 'truck_right', from: [0, 0, 10], to: [2.8, 0, 10], target: [2.8, 0, 0] },
  { preset: 'truck_left', from: [0, 10, 0], to: [-2.8, 10, 0], target: [-2.8, 0, 0] },
  { preset: 'orbit_right', from: [0, 2, 10], to: [7.071, 2, 7.071], target: [0, 0, 0] },
  { preset: 'orbit_left', from: [0, 2, 10], to: [-7.071, 2, 7.071], target: [0, 0, 0] },
  { preset: 'push_in', from: [0, 0, 0], to: [0, 0, -0.8], target: [0, 0, 0] },
]
for (const { preset, from, to, target } of moves) {
  test(`${preset} from ${from.join(', ')} ends at ${to.join(', ')}`, () => {
    const [start, end] = createDirectorStageCameraMotionKeyframes(camera(from), 8, preset)
    expect([start.time, end.time, start.position]).toEqual([0, 8, from])
    const round = (vector: Vector3) => vector.map((value) => Math.round(value * 1000) / 1000 + 0)
    expect([round(end.position), round(end.target)]).toEqual([to, target])
  })
}

test('only a change that cameras see renews their content versions', () => {
  const stage = normalizeDirectorStageData({ cameras: [{ id: 'cam', name: 'Cam', contentVersion: 'v1' }] })
  const version = (changed: boolean) => updateDirectorStageActiveSceneObjects(stage, [], changed).cameras[0]?.contentVersion
  expect(version(false)).toBe('v1')
  expect(version(true)).toMatch(/^stage_content_./u)
})

test('a copied stage has ids of its own, no captures and no keyframes without a target', () => {
  const keyframe = { id: 'k', kind: 'object', time: 2 } as const
  const stage = normalizeDirectorStageData({
    objects: [{ id: 'a', name: 'Ann' }],
    cameras: [{ id: 'cam', name: 'Cam' }],
    activeCameraId: 'cam',
    timeline: { keyframes: [{ ...keyframe, targetId: 'a' }] },
    captures: [{ blobHash: 'x', cameraId: 'cam', capturedAt: 'x' }],
  })
  const [known] = stage.timeline.keyframes
  if (!known) throw new Error('No keyframe')
  stage.timeline.keyframes.push({ ...known, targetId: 'gone' })
  let count = 0
  const copy = duplicateDirectorStageData(stage, (prefix) => `${prefix}_${(count += 1)}`)
  expect(copy).toMatchObject({
    objects: [{ id: 'stage_object_1' }],
    cameras: [{ id: 'stage_camera_2' }],
    activeCameraId: 'stage_camera_2',
    captures: [],
  })
  expect(copy.timeline.keyframes).toEqual([{ ...known, id: 'stage_keyframe_3', targetId: 'stage_object_1' }])
  expect(hasTimelineKeyframeAtTime(copy.timeline.keyframes, 'object', 'stage_object_1', 2.02)).toBe(true)
  expect(hasTimelineKeyframeAtTime(copy.timeline.keyframes, 'object', 'stage_object_1', 2.03)).toBe(false)
})
