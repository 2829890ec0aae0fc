/*
 * Exercises a stage session against a test editor, from single edits to undo, motion paths and
 * playback. A test acts through the session's methods and then reads the stored stage through the
 * host, or the workspace state through get. The tests rely on the fixtures ACTOR and CAMERA, whose
 * ids are used as plain strings. Opening matters where the session has to react to changes of the
 * stage, because that is when it subscribes to the host.
 */
import { expect, onTestFinished, test } from 'vitest'
import { evaluateDirectorStageDataAtTime } from '#schema/production/director-stage/director-stage-evaluation'
import { createDirectorStageObjectKeyframe } from '#schema/production/director-stage/director-stage-editing'
import { stageSessionOf } from '../stage-sessions'
import type { DirectorStageViewportHandle } from '../viewport/viewport-props'
import { ACTOR, CAMERA, createStageEditor, createTestStage } from '../test-stage'
import type { StageSession } from './stage-session'

/**
 * Opening answers with the function that closes, which is handed to onTestFinished so that the
 * subscription ends even if the test fails.
 */
function open(stage = createTestStage()) {
  const session = stageSessionOf(createStageEditor(stage), 'stage')
  onTestFinished(session.open())
  return { session, read: session.host.read }
}

/**
 * A patch that changes the position along x and keeps the rest of the actor's transform.
 */
const at = (x: number) => ({ transform: { ...ACTOR.transform, position: [x, 0, 0] as const } })
/**
 * Each keyframe sits at the x that equals its time, so a position in a result tells which keyframe
 * it came from. The fixed ids make survivors recognizable too.
 */
const keyedAt = (...times: number[]) => {
  const keyframes = times.map((time) => ({ ...createDirectorStageObjectKeyframe({ ...ACTOR, ...at(time) }, time), id: `key-${time}` }))
  return createTestStage({ timeline: { duration: 10, loop: true, keyframes } })
}

/**
 * Each row gives an edit, the playhead time it is made at, the number of keyframes expected
 * afterwards, and whether earlier captures stop matching the stage. A move at 0 changes the actor
 * itself, while the same move at 2.5 s is recorded as a keyframe.
 */
const edits: { name: string; time?: number; edit: (session: StageSession) => unknown; keyframes: number; spoilsCaptures: boolean }[] = [
  { name: 'a move at the start', edit: (s) => s.updateObject('actor', at(1)), keyframes: 0, spoilsCaptures: true },
  { name: 'a later move', time: 2.5, edit: (s) => s.updateObject('actor', at(1)), keyframes: 1, spoilsCaptures: true },
  { name: 'a later name', time: 2.5, edit: (s) => s.updateObject('actor', { name: 'Lin' }), keyframes: 0, spoilsCaptures: true },
  { name: 'a lock', edit: (s) => s.updateObject('actor', { locked: true }), keyframes: 0, spoilsCaptures: false },
  { name: 'a later zoom', time: 2.5, edit: (s) => s.updateCamera('camera', { fov: 30 }), keyframes: 1, spoilsCaptures: true },
  {
    name: 'a zoom with a name',
    time: 2.5,
    // The name in the patch matters: the same zoom alone at 2.5 s makes one keyframe, this mixed
    // patch makes none.
    edit: (s) => s.updateCamera('camera', { fov: 30, name: 'B' }),
    keyframes: 0,
    spoilsCaptures: false,
  },
  { name: 'the grid', edit: (s) => s.updateStage({ gridVisible: false }), keyframes: 0, spoilsCaptures: false },
  { name: 'the background', edit: (s) => s.updateStage({ background: 'light' }), keyframes: 0, spoilsCaptures: true },
]
for (const { name, time = 0, edit, keyframes, spoilsCaptures } of edits) {
  test(`${name} makes ${keyframes} keyframes and ${spoilsCaptures ? 'spoils' : 'keeps'} earlier captures`, () => {
    const { session, read } = open()
    const before = read()
    session.seek(time)
    edit(session)
    expect(read()).not.toEqual(before)
    expect(read().timeline.keyframes).toHaveLength(keyframes)
    // A capture counts as spoiled when the camera's contentVersion differs from the one before the
    // edit.
    expect(read().cameras[0]!.contentVersion !== before.cameras[0]!.contentVersion).toBe(spoilsCaptures)
  })
}

// With the end moved to 5 s, the keyframes at 7 and 9 would both land there. One remains, with the
// id of the first and the position of the last. The playhead at 8 follows to 5 because the open
// session listens to the host.
test('a shorter timeline gathers the keyframes beyond its end in one, and takes the playhead along', () => {
  const { session, read } = open(keyedAt(4, 7, 9))
  session.seek(8)
  session.updateTimelineDuration(5)
  expect(read().timeline.keyframes).toMatchObject([
    { id: 'key-4', time: 4, ...at(4) },
    { id: 'key-7', time: 5, ...at(9) },
  ])
  expect(session.get().timelineTime).toBe(5)
})

// Two keyframes for each of the two actors make four, and a set of four ids proves that none is
// shared. The copy is the selection after duplicating, so deleteSelected removes it and leaves the
// original as it was.
test('a copy moves beside the original by keyframes of its own, which go when it is deleted', () => {
  const { session, read } = open(keyedAt(1, 2))
  session.duplicateObject('actor')
  const [first, copied] = evaluateDirectorStageDataAtTime(read(), 1.5).objects.map(({ transform }) => transform.position)
  expect(copied).toEqual([first![0] + 0.5, first![1], first![2] + 0.5])
  expect(new Set(read().timeline.keyframes.map(({ id }) => id)).size).toBe(4)
  session.deleteSelected()
  expect(read()).toMatchObject({ objects: [ACTOR], timeline: keyedAt(1, 2).timeline })
})

// One object is left when the second actor is added, so a name taken from the count would be Actor
// 2 again. The test expects Actor 3, and a different position.
test('what is added after a deletion has a name and a place of its own', () => {
  const { session, read } = open()
  session.addActor('girl')
  session.selectObject('actor')
  session.deleteSelected()
  session.addActor('boy')
  const [girl, boy] = read().objects
  expect([girl!.name, boy!.name]).toEqual(['Actor 2', 'Actor 3'])
  expect(boy!.transform.position).not.toEqual(girl!.transform.position)
})

// The fake viewport offers nothing but getCurrentView, hence the cast through unknown. The
// existing camera keeps 16:9 while the new one takes the project's 9:16.
test('a new camera films in the format that the project is made in', () => {
  const editor = createStageEditor()
  editor.set({ showAspectRatioId: '9:16' })
  const session = stageSessionOf(editor, 'stage')
  session.set({ viewport: { getCurrentView: () => CAMERA } as unknown as DirectorStageViewportHandle })
  session.createCameraFromView()
  expect(session.host.read().cameras.map(({ aspectRatioId }) => aspectRatioId)).toEqual(['16:9', '9:16'])
})

// The property itself must be gone; a key left behind with the value undefined would fail the last
// check.
test('deleting the active camera leaves none active', () => {
  const { session, read } = open()
  session.activateCamera('camera')
  session.deleteSelected()
  expect(read().cameras).toEqual([])
  expect(read()).not.toHaveProperty('activeCameraId')
})

// Adding the girl belongs to the step before beginUndoStep, the three moves to the one after it.
// The first undo therefore takes back all three moves and keeps the girl, and the second removes
// her.
test('all values of one gesture are undone together, and undo lets go of what it removes', () => {
  const { session, read } = open()
  session.addActor('girl')
  session.beginUndoStep()
  for (const x of [1, 2, 3]) session.updateObject('actor', at(x))
  session.host.undo()
  expect(read().objects).toMatchObject([ACTOR, { name: 'Actor 2', palette: 'sand' }])
  session.host.undo()
  expect(session.get().selected).toBeUndefined()
})

// The points 1 and 1.01 are closer than the smallest stroke step, so the second is dropped and one
// point makes no path. The points 0 and 0.3 do, and confirming replaces the keyframe at 3 s and
// brings the playhead from 4 back to 0.
test('a click draws no path, and a confirmed stroke replaces the keyframes', () => {
  const { session, read } = open(keyedAt(3))
  function draw(...places: number[]) {
    session.toggleDrawPath()
    for (const x of places) session.extendMotionPath([x, 0, 0])
    session.finishMotionPath()
  }
  session.selectObject('actor')
  draw(1, 1.01)
  expect(session.get().path).toBeUndefined()
  session.seek(4)
  draw(0, 0.3)
  session.confirmMotionPath()
  expect(read().timeline.keyframes).toMatchObject([
    { time: 0, pose: 'walk' },
    { time: 10, pose: 'stand' },
  ])
  expect(session.get()).toMatchObject({ path: undefined, timelineTime: 0 })
})

// On a timeline of 10 s, advancing 10.5 from 0 leaves 0.5 when looping. Without the loop, 0.5 plus
// 10.5 passes the end, so the time stops at exactly 10 and playback ends.
test('playback wraps in a loop, and otherwise rests at the end', () => {
  const { session } = open()
  session.togglePlayback()
  session.advancePlayback(10.5)
  expect(session.get()).toMatchObject({ timelineTime: 0.5, playing: true })
  session.setLoop(false)
  session.advancePlayback(10.5)
  expect(session.get()).toMatchObject({ timelineTime: 10, playing: false })
})
