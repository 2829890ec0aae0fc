/*
 * Plays edits and history steps against a recycle bin in memory and checks what lies in it after
 * each. A test registers replaced work with `keepReplacedWork`, or lets the document carry it, and
 * then reports steps to `followHistoryStep` with the canvas before and after. The bin changes
 * asynchronously, so the expectations wait. Records are kept by project for as long as the module
 * is loaded, so each case needs a project id of its own.
 */
import { expect, test, vi } from 'vitest'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { recordReplacedWork } from '#schema/canvas/replaced-work/index'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { isGeneratedScript } from '#schema/production/generated-script'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { provideLocalStore } from '../test-bridge'
import { followHistoryStep, keepReplacedWork } from './keep-replaced-work'

/**
 * Ids and numbers of clips follow from their place, starting at 1, so `write('Pier')` has the same
 * first clip as `write('Pier', 'Storm')`.
 */
const write = (...prompts: string[]) => ({
  script: createSampleScript(prompts.map((finalPrompt, at) => createSampleShot({ id: `${at + 1}`, index: at + 1, finalPrompt }))),
})

/** What its items say, in the order in which they came. */
function openRecycleBin(): () => string[] {
  const items = new Map<string, string>()
  provideLocalStore({
    async keepReplacedWork({ work: { node } }) {
      const id = crypto.randomUUID()
      const { text, script } = node.data
      items.set(id, isGeneratedScript(script) ? script.shots.map(({ finalPrompt }) => finalPrompt).join(' ') : String(text))
      return id
    },
    async removeLocalRecycleBinItems({ itemIds }) {
      for (const id of itemIds) items.delete(id)
      return { items: [], failures: [] }
    },
  })
  return () => [...items.values()]
}

// The step from `states[1]` to `states[2]` is the one that replaces the user's work, and those
// beside it are plain edits. `undone` is what the bin holds once that step is undone: nothing
// where only a clip was deleted, since nothing had taken its place.
test.each<{ of: string; type: string; states: CanvasWindow['data'][]; deletedShotId?: string; kept: string; undone: string[] }>([
  {
    of: 'a text',
    type: 'text-editor',
    states: [{ text: 'Mi' }, { text: 'Mine' }, { text: 'Imported' }, { text: 'Imported, and more' }],
    kept: 'Mine',
    undone: ['Imported'],
  },
  {
    of: 'a storyboard',
    type: 'script',
    states: [write('Sto'), write('Storm'), write('Harbour', 'Gulls'), write('Harbour', 'Two gulls')],
    kept: 'Storm',
    undone: ['Harbour Gulls'],
  },
  {
    of: 'a storyboard without one of its clips',
    type: 'script',
    states: [write('Pier', 'Sto'), write('Pier', 'Storm'), write('Pier'), write('The pier')],
    deletedShotId: '2',
    kept: 'Storm',
    undone: [],
  },
])('the undo of just the step that replaced $of puts into the recycle bin what is undone, and the redo what that replaces', async (row) => {
  const { of, type, states, deletedShotId, kept, undone } = row
  const listItems = openRecycleBin()
  const keeper = { t: (key: string) => key, project: { id: of } }
  const documents = states.map((data) => createSampleDocument([createSampleWindow({ id: 'node', type, data })]))
  keepReplacedWork(keeper, documents[1]!.windows[0], deletedShotId)
  // Only a step between states 1 and 2 may change the bin. The last row undoes it a second time,
  // which shows that the redo has left the record usable.
  for (const [from, to, items] of [
    [3, 2, [kept]],
    [2, 1, undone],
    [1, 0, undone],
    [0, 1, undone],
    [1, 2, [kept]],
    [2, 1, undone],
  ] as const) {
    followHistoryStep(keeper, to < from ? 'undo' : 'redo', documents[from]!, documents[to]!)
    await vi.waitFor(() => expect(listItems()).toEqual(items))
  }
})

test('a text that is replaced twice has an item for each time, and an undo takes only its own', async () => {
  const listItems = openRecycleBin()
  const keeper = { t: (key: string) => key, project: { id: 'twice' } }
  const [mine, first, second] = ['Mine', 'First', 'Second'].map((text) =>
    createSampleDocument([createSampleWindow({ id: 'node', type: 'text-editor', data: { text } })]),
  )
  const replace = () => keepReplacedWork(keeper, mine!.windows[0])
  // The list is sorted, so the expected items have to be given in alphabetical order.
  const expectItems = (...items: string[]) => vi.waitFor(() => expect(listItems().sort()).toEqual(items))
  replace()
  // Written once more by hand, and replaced by another.
  replace()
  await expectItems('Mine', 'Mine')
  // Both records hold "Mine", and an undo takes the latest one that fits. Its item gives way to
  // "Second", and the other stays.
  followHistoryStep(keeper, 'undo', second!, mine!)
  await expectItems('Mine', 'Second')
  // Here `mine` is the text written once more by hand, so going back to `first` brings no kept
  // work back and changes nothing.
  followHistoryStep(keeper, 'undo', mine!, first!)
  followHistoryStep(keeper, 'undo', first!, mine!)
  await expectItems('First', 'Second')
  // Both records are undone by now. The text that the redo leads to, "First", tells which one is
  // meant, so "Second" stays in the bin.
  followHistoryStep(keeper, 'redo', mine!, first!)
  await expectItems('Mine', 'Second')
})

test('what is undone stays in the recycle bin, whatever else is undone and redone since', async () => {
  const listItems = openRecycleBin()
  const keeper = { t: (key: string) => key, project: { id: 'later' } }
  const [mine, written, corrected, next] = ['Mine', 'Written', 'Mine, corrected', 'Next'].map((text) =>
    createSampleDocument([createSampleWindow({ id: 'node', type: 'text-editor', data: { text } })]),
  )
  const replace = () => keepReplacedWork(keeper, mine!.windows[0])
  replace()
  followHistoryStep(keeper, 'undo', written!, mine!)
  // The record is undone already, so this step, which takes back a later edit, adds nothing.
  followHistoryStep(keeper, 'undo', corrected!, mine!)
  // Leads to "Mine, corrected" and not to "Written", so the record stays undone and its item
  // remains.
  followHistoryStep(keeper, 'redo', mine!, corrected!)
  followHistoryStep(keeper, 'undo', corrected!, mine!)
  replace()
  // The first record is still undone, so this undo falls to the second one, and "Next" takes the
  // place of its "Mine".
  followHistoryStep(keeper, 'undo', next!, mine!)
  await vi.waitFor(() => expect(listItems()).toEqual(['Written', 'Next']))
  followHistoryStep(keeper, 'redo', mine!, next!)
  await vi.waitFor(() => expect(listItems()).toEqual(['Written', 'Mine']))
})

test('a storyboard that an agent has written waits in the recycle bin from the undo to the redo', async () => {
  const listItems = openRecycleBin()
  const keeper = { t: (key: string) => key, project: { id: 'agent' } }
  const mine = write('Mine')
  // The node's data itself records what the agent's storyboard replaced, so nothing calls
  // `keepReplacedWork` here. The record arises when the undo is followed.
  const theirs = { ...write('Theirs'), ...recordReplacedWork('script', mine, write('Theirs')) }
  const [own, written, corrected] = [mine, theirs, { ...theirs, ...write('Theirs, corrected') }].map((data) =>
    createSampleDocument([createSampleWindow({ id: 'node', type: 'script', data })]),
  )
  // The first undo takes back only a correction of the agent's storyboard. After the redo the bin
  // is empty and doesn't hold "Mine", since the canvas keeps that work itself again.
  for (const [direction, before, after, items] of [
    ['undo', corrected, written, []],
    ['undo', written, own, ['Theirs']],
    ['redo', own, written, []],
    ['undo', written, own, ['Theirs']],
  ] as const) {
    followHistoryStep(keeper, direction, before!, after!)
    await vi.waitFor(() => expect(listItems()).toEqual(items))
  }
})
