/*
 * Tests that work taken from a storyboard node comes back into it, and when regrouping clips loses
 * a prompt that the user wrote. The cases share one storyboard of the rows a, b and c. Work is
 * taken from one state of a node and returned into a document that holds another, and clips are
 * compared by the letters of their rows.
 */
import { expect, test } from 'vitest'
import type { GeneratedScript } from '../../production/generated-script'
import { createSampleAsset } from '../../scripts/assets/sample-assets'
import { createRetainedScriptShotGroupingPlan, materializeScriptShotGrouping } from '../../scripts/grouping/shot-grouping'
import { createSampleScript, createSampleShot } from '../../scripts/sample-scripts'
import { planShotMerge, splitShotUnit } from '../../scripts/shots/shot-arrangement'
import { updateShot } from '../../scripts/shots/shot-updates'
import { editScript } from '../../scripts/shots/storyboard-edits'
import { createSampleConnection, createSampleDocument, createSampleWindow } from '../sample-canvas'
import { isOwnPromptLost, returnOwnWork, takeDisplacedWork, takeOwnWork } from './own-work'

const rows = createSampleScript(['a', 'b', 'c'].map((id, at) => createSampleShot({ id, index: at + 1, visualDescription: id })))
const clips = materializeScriptShotGrouping(rows, createRetainedScriptShotGroupingPlan(rows))!
const createId = () => 'new'
/**
 * b joins a, and the clip of both keeps the id a, by which later steps split or delete it.
 */
const merge = (script: GeneratedScript) => planShotMerge(script, { targetId: 'a', sourceId: 'b' }, createId)!.script

/** The first clip's prompt was written by the user, and those of the others by a model. */
const withOwnPrompt = (script: GeneratedScript): GeneratedScript => ({
  ...script,
  shots: script.shots.map((shot, at) => ({ ...shot, finalPrompt: `Of ${shot.id}`, finalPromptSource: at === 0 ? 'user' : 'optimized' })),
})

// A prompt survives if its clip still has the same id and rows, or if its text is still in some
// shot. Merging a with b and splitting ab both change the rows of the first clip; editing its
// description or merging b with c does not.
test.each<[step: string, before: GeneratedScript, edit: (script: GeneratedScript) => GeneratedScript | undefined, isLost: boolean]>([
  ['merged with the next', clips, merge, true],
  ['split', editScript(clips, merge), (script) => splitShotUnit(script, 'a', createId), true],
  ['edited', clips, (script) => updateShot(script, 'a', () => ({ visualDescription: 'Rain' })), false],
  [
    'left alone while others are merged',
    clips,
    (script) => planShotMerge(script, { targetId: 'b', sourceId: 'c' }, createId)?.script,
    false,
  ],
])('a prompt that the user has written is lost or not when its clip is %s', (_step, before, edit, isLost) => {
  // Prompts are written after the arrangement, so in the split case the user's prompt belongs to
  // the clip that already holds a and b.
  const written = withOwnPrompt(before)
  expect(isOwnPromptLost(written, editScript(written, edit))).toBe(isLost)
})

test('a deleted clip of several shots takes the place of those that an older storyboard has for them, which is kept whole', () => {
  const write = (script: GeneratedScript) => createSampleWindow({ id: 'script', type: 'script', data: { script } })
  const work = takeOwnWork(write(editScript(clips, merge)), 'a')!
  const older = write(clips)
  const returned = returnOwnWork(createSampleDocument([older]), work)?.windows[0]?.data.script as GeneratedScript
  expect(returned.shots.map(({ timelineSegments }) => timelineSegments?.map((row) => row.sourceShotId))).toEqual([['a', 'b'], ['c']])
  expect(returned.editorialShots?.map(({ id }) => id)).toEqual(['a', 'b', 'c'])
  // Both a and b give way to the returning clip, so no single clip can stand for them and the
  // storyboard is taken whole, as the same object.
  expect(takeDisplacedWork(older, work)?.node.data.script).toBe(clips)
})

/** The first three shots in these clips. */
const arrange = (...clipRows: string[]) =>
  clipRows.reduce((script, [targetId = '', ...others]) => {
    const join = (current: GeneratedScript, sourceId: string) =>
      editScript(current, (before) => planShotMerge(before, { targetId, sourceId, position: 'after' }, createId)?.script)
    // A single letter has nothing to join and leaves the script as it is. Rows that are not named
    // keep clips of their own.
    return others.reduce(join, script)
  }, clips)

const listClips = (script: unknown) =>
  (script as GeneratedScript).shots.map(({ timelineSegments }) => timelineSegments?.map((row) => row.sourceShotId).join(''))

// Taking b out of abc leaves a and c in separate clips, with b put back between them. Returning ab
// takes a whole and only b out of bc, so c remains.
test.each([
  { returning: 'ab', into: ['a', 'bc'], expected: ['ab', 'c'] },
  { returning: 'a', into: ['ab', 'c'], expected: ['a', 'b', 'c'] },
  { returning: 'b', into: ['abc'], expected: ['a', 'b', 'c'] },
  { returning: 'bc', into: ['abc'], expected: ['a', 'bc'] },
  { returning: 'c', into: ['a', 'bc'], expected: ['a', 'b', 'c'] },
])('a deleted clip $returning comes back whole among $into, which keep their other shots and can come back, too', (clip) => {
  const write = (script: GeneratedScript) => createSampleWindow({ id: 'script', type: 'script', data: { script } })
  // A merged clip has the id of its first row, so the first letter finds it.
  const work = takeOwnWork(write(arrange(clip.returning)), clip.returning[0])!
  const present = write(arrange(...clip.into))
  const document = returnOwnWork(createSampleDocument([present]), work)!
  const { script } = document.windows[0]!.data as { script: GeneratedScript }
  expect(listClips(script)).toEqual(clip.expected)
  expect(new Set(script.shots.map(({ id }) => id)).size).toBe(clip.expected.length)
  expect(script.editorialShots?.map(({ id }) => id)).toEqual(['a', 'b', 'c'])
  // Only ab displaces two clips, so there the whole storyboard returns; in the other cases the one
  // clip that gave way takes its rows back.
  const again = returnOwnWork(document, takeDisplacedWork(present, work)!)
  expect(listClips(again?.windows[0]?.data.script)).toEqual(clip.into)
})

test.each([
  ['The wreck', 'The pier'],
  ['Named since', 'Named since'],
])('a storyboard comes back with its own people, and under its name: %s', (presentTitle, title) => {
  const write = (story: string, ...names: string[]) => {
    const characters = names.map((name) => createSampleAsset({ id: name, name, worldAssetWindowId: name }))
    return createSampleWindow({ id: 'script', type: 'script', title: story, data: { script: { ...rows, title: story, characters } } })
  }
  const cards = ['mara', 'finn', 'tobias', 'style'].map((id) => createSampleWindow({ id, type: 'world-asset' }))
  const present = createSampleDocument([{ ...write('The wreck', 'finn', 'tobias'), title: presentTitle }, ...cards], {
    connections: ['finn', 'tobias', 'style'].map((id) => createSampleConnection(id, 'script')),
  })
  const returned = returnOwnWork(present, takeOwnWork(write('The pier', 'mara', 'finn'))!)
  // finn is in both stories and style in neither, so their connections stay. tobias leaves with
  // the replaced story, and mara is connected last because new connections are appended.
  expect(returned?.connections.map(({ fromWindowId }) => fromWindowId)).toEqual(['finn', 'style', 'mara'])
  expect(returned?.windows[0]?.title).toBe(title)
})
