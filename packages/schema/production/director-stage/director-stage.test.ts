import { expect, test } from 'vitest'
import { createInitialDirectorStageData, DIRECTOR_STAGE_SCHEMA_VERSION, normalizeDirectorStageData } from './director-stage'

const actor = (id: string) => ({ id, name: '' })
const camera = { id: 'cam', name: 'Cam' }
const keyframe = (time: unknown, changes = {}) => ({ id: `k${String(time)}`, kind: 'object', targetId: 'a', time, ...changes })
const capture = { blobHash: 'sha256:a', cameraId: 'cam', capturedAt: '2024-01-01T00:00:00.000Z' }

const cases: { name: string; value: unknown; expected: Record<string, unknown> }[] = [
  {
    name: 'any stored version is read as the current one',
    value: { schemaVersion: 'x' },
    expected: { schemaVersion: DIRECTOR_STAGE_SCHEMA_VERSION },
  },
  { name: "a stage's own world wins over the project's, even an empty one", value: { worldId: '' }, expected: { worldId: '' } },
  { name: 'a stage without a world takes the given one', value: { worldId: 4 }, expected: { worldId: 'world_1' } },
  {
    name: 'an object keeps an empty name and only the preset of its kind',
    value: { objects: [{ ...actor('a'), kind: 'prop', primitivePreset: 'cube', transform: { scale: [0, -1, 2] } }] },
    expected: {
      objects: [
        {
          id: 'a',
          kind: 'actor',
          name: '',
          actorPreset: 'adult_male',
          pose: 'stand',
          palette: 'slate',
          transform: { position: [0, 0, 0], rotation: [0, 0, 0], scale: [0.05, 0.05, 2] },
          visible: true,
          locked: false,
        },
      ],
    },
  },
  {
    name: "older stages keep the objects of their first camera's list",
    value: { objects: [], cameras: [camera, { ...camera, sceneObjects: [{}, actor('a')] }, { ...camera, sceneObjects: [actor('b')] }] },
    expected: { objects: [expect.objectContaining({ id: 'a' })] },
  },
  {
    name: 'only the first such list is read',
    value: { cameras: [{ sceneObjects: [{}] }, { sceneObjects: [actor('b')] }] },
    expected: { objects: [], cameras: [] },
  },
  {
    name: 'keyframes lose targets that are gone, stay within the timeline and come in order',
    value: {
      objects: [actor('a')],
      timeline: {
        duration: 600,
        loop: 0,
        keyframes: [keyframe(75), keyframe(2), keyframe(-3), keyframe(1, { targetId: 'b' }), keyframe(1, { kind: 'camera' })],
      },
    },
    expected: {
      timeline: {
        duration: 60,
        loop: true,
        keyframes: [0, 2, 60].map((time) => expect.objectContaining({ time })),
      },
    },
  },
  {
    name: 'an older single capture is kept',
    value: { latestCapture: capture },
    expected: { captures: [{ ...capture, width: 1920, height: 1080 }] },
  },
  {
    name: 'a list of captures, even an empty one, wins over it',
    value: { captures: [], latestCapture: capture },
    expected: { captures: [] },
  },
  {
    name: 'a revision that is none is left out of a binding',
    value: { objects: [{ ...actor('a'), worldBinding: { kind: 'prop', entityId: 'p', entityRevision: 2.5 } }] },
    expected: { objects: [expect.objectContaining({ worldBinding: { kind: 'prop', entityId: 'p' } })] },
  },
]
for (const { name, value, expected } of cases) {
  test(name, () => expect(normalizeDirectorStageData(value, 'world_1')).toMatchObject(expected))
}

test('a value that is no stage gives a new one for the given world', () => {
  expect(normalizeDirectorStageData(['x'], 'world_1')).toStrictEqual(createInitialDirectorStageData('world_1'))
  expect(createInitialDirectorStageData('')).not.toHaveProperty('worldId')
})

test('an active camera that is gone is forgotten', () => {
  expect(normalizeDirectorStageData({ cameras: [{ id: 'cam' }], activeCameraId: 'cam' })).not.toHaveProperty('activeCameraId')
})
