import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { ignoredCanvasHistoryCommit, recordedCanvasHistoryCommit, replacingCanvasCommit } from '#schema/canvas/canvas-history-commit'
import { CanvasHistoryManager } from './canvas-history-manager'
import { getProjectHistorySession } from './project-history'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { createSampleConnection, createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { createSeededRandom, SampleEditor } from '#schema/canvas/sample-edits'

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] })
})
afterEach(() => {
  vi.useRealTimers()
})

const move = recordedCanvasHistoryCommit('node.move')
const withNode = (fields: Partial<CanvasWindow>) => createSampleDocument([createSampleWindow({ id: 'node', ...fields })])

test('undo and redo walk through any sequence of edits, beside the changes that others make meanwhile', () => {
  for (let seed = 1; seed <= 100; seed += 1) {
    const random = createSeededRandom(seed)
    const editor = new SampleEditor('anna', seed)
    const history = new CanvasHistoryManager()
    let document = createSampleDocument(['a', 'b', 'c'].map((id) => createSampleWindow({ id, data: { clips: [{ id: 'clip' }] } })))
    const states = [document]
    for (let step = 0; step < 30; step += 1) {
      vi.advanceTimersByTime(random() * 1500)
      const { document: next, commit } = editor.edit(document)
      history.record(document, next, commit)
      document = next
      states.splice(history.getState().undoCount, Infinity, document)
      // A generation writes its progress, and the store gives the document back without empty keys.
      document = storeAndLoad(writeProgress(document, step))
    }
    const last = states.length - 1
    for (let index = last - 1; index >= 0; index -= 1) {
      document = history.undo(document)!
      expect(contentOf(document), `seed ${seed}, undo to ${index}`).toEqual(contentOf(states[index]!))
    }
    expect(history.undo(document)).toBeUndefined()
    for (let index = 1; index <= last; index += 1) {
      document = history.redo(document)!
      expect(contentOf(document), `seed ${seed}, redo to ${index}`).toEqual(contentOf(states[index]!))
    }
    expect(history.redo(document)).toBeUndefined()
  }
})

test('makes one step of a gesture, and of edits of the same thing that follow each other closely', () => {
  const cases = [
    { name: 'one drag', commits: [{ transactionId: 't' }, { transactionId: 't' }], pause: 9000, steps: 1 },
    {
      name: 'two drags',
      commits: [
        { transactionId: 't', mergeKey: 'k' },
        { transactionId: 'u', mergeKey: 'k' },
      ],
      pause: 0,
      steps: 2,
    },
    { name: 'typing', commits: [{ mergeKey: 'k' }, { mergeKey: 'k' }], pause: 900, steps: 1 },
    { name: 'typing after a pause', commits: [{ mergeKey: 'k' }, { mergeKey: 'k' }], pause: 1100, steps: 2 },
    { name: 'its own window', commits: [{ mergeKey: 'k' }, { mergeKey: 'k', mergeWindowMs: 5000 }], pause: 1100, steps: 1 },
    { name: 'different fields', commits: [{ mergeKey: 'k' }, { mergeKey: 'l' }], pause: 0, steps: 2 },
    { name: 'no key', commits: [{}, {}], pause: 0, steps: 2 },
  ]
  for (const { name, commits, pause, steps } of cases) {
    const history = new CanvasHistoryManager()
    for (const [index, options] of commits.entries()) {
      history.record(withNode({ x: index }), withNode({ x: index + 1 }), recordedCanvasHistoryCommit('node.move', options))
      vi.advanceTimersByTime(pause)
    }
    expect(history.getState().undoCount, name).toBe(steps)
    expect(history.undo(withNode({ x: 2 }))?.windows[0]?.x, name).toBe(steps === 1 ? 0 : 1)
  }
})

test('forgets a gesture that ends where it began, and keeps what can be redone until something new happens', () => {
  const history = new CanvasHistoryManager()
  const drag = recordedCanvasHistoryCommit('node.move', { transactionId: 'drag' })
  history.record(withNode({}), withNode({ x: 9 }), drag)
  history.record(withNode({ x: 9 }), withNode({}), drag)
  expect(history.getState()).toMatchObject({ canUndo: false, undoCount: 0 })

  history.record(withNode({}), withNode({ x: 1 }), move)
  history.undo(withNode({ x: 1 }))
  history.record(withNode({}), withNode({ updatedAt: 'later' }), move)
  history.record(withNode({}), withNode({ x: 5 }), ignoredCanvasHistoryCommit('system.world-reference-sync'))
  expect(history.getState()).toMatchObject({ canUndo: false, canRedo: true })
  history.record(withNode({}), withNode({ x: 2 }), move)
  expect(history.getState()).toMatchObject({ undoCount: 1, canRedo: false })
})

test('leaves alone what somebody has changed since', () => {
  const history = new CanvasHistoryManager()
  history.record(withNode({ data: { prompt: 'a' } }), withNode({ x: 5, data: { prompt: 'b' } }), move)
  const undone = history.undo(withNode({ x: 70, data: { prompt: 'b', imageBlobHash: 'made' } }))
  expect(undone?.windows[0]).toMatchObject({ x: 70, data: { prompt: 'a', imageBlobHash: 'made' } })
})

test('takes back what was typed, and leaves what another device has written in the same text since', () => {
  const withText = (text: string) => withNode({ type: 'text-editor', data: { text } })
  const readText = (document: CanvasDocument | undefined) => document?.windows[0]?.data.text
  const history = new CanvasHistoryManager()
  const states = ['', 'Fog.', 'Fog. Gulls.', 'Fog. Gulls.\n\nRain.'].map(withText)
  for (const [at, state] of states.slice(1).entries()) history.record(states[at]!, state, recordedCanvasHistoryCommit('node.data'))
  const united = withText('Night.\n\nFog. Gulls. Waves.\n\nRain.\n\nEnd.')
  const first = history.undo(united)!
  const second = history.undo(first)!
  expect([first, second].map(readText)).toEqual(['Night.\n\nFog. Gulls. Waves.\n\nEnd.', 'Night.\n\nFog. Waves.\n\nEnd.'])
  const again = history.redo(second)!
  expect([again, history.redo(again)].map(readText)).toEqual([readText(first), readText(united)])
})

test('takes back what an agent has changed in a storyboard without the prompts that were composed for other shots since', () => {
  const storyboard = (...prompts: string[]) =>
    withNode({ data: { script: { shots: prompts.map((finalPrompt, at) => createSampleShot({ index: at + 1, finalPrompt })) } } })
  const history = new CanvasHistoryManager()
  history.record(storyboard('mine', ''), storyboard('theirs', ''), replacingCanvasCommit('script.replace'))
  const undone = history.undo(storyboard('theirs', 'composed'))!
  expect(undone.windows[0]?.data).toEqual(storyboard('mine', 'composed').windows[0]?.data)
  expect(history.redo(undone)?.windows[0]?.data).toEqual(storyboard('theirs', 'composed').windows[0]?.data)
})

test('brings a node back with its connections at its place, and with what was generated on it', () => {
  const [a, b, c] = ['a', 'b', 'c'].map((id) => createSampleWindow({ id })) as [CanvasWindow, CanvasWindow, CanvasWindow]
  const connections = [createSampleConnection('a', 'b'), createSampleConnection('a', 'c')]
  const before = createSampleDocument([a, b, c], { connections })
  const after = createSampleDocument([createSampleWindow({ id: 'new' }), a, c], { connections: connections.slice(1) })
  const history = new CanvasHistoryManager()
  history.record(before, after, recordedCanvasHistoryCommit('node.paste'))
  const generated = { ...after, windows: after.windows.map((window) => ({ ...window, data: { imageBlobHash: window.id } })) }
  const undone = history.undo(generated)!
  expect(undone.windows.map(({ id }) => id)).toEqual(['a', 'b', 'c'])
  expect(undone.connections).toEqual(connections)
  expect(history.redo(undone)!.windows).toEqual(generated.windows)
})

test('drops the oldest steps beyond its limits, but never the last one', () => {
  const record = (history: CanvasHistoryManager, x: number, text = '') =>
    history.record(withNode({ x }), withNode({ x: x + 1, data: { text } }), move)
  const byCount = new CanvasHistoryManager({ maxEntries: 2 })
  for (const x of [0, 1, 2]) record(byCount, x)
  expect(byCount.getState().undoCount).toBe(2)
  const bySize = new CanvasHistoryManager({ maxBytes: 2000 })
  for (const x of [0, 1]) record(bySize, x)
  expect(bySize.getState().undoCount).toBe(2)
  record(bySize, 2, 'long '.repeat(1000))
  expect(bySize.getState().undoCount).toBe(1)
})

test('remembers the twelve projects that were opened last', () => {
  const first = getProjectHistorySession('first')
  for (let index = 0; index < 11; index += 1) getProjectHistorySession(`project-${index}`)
  expect(getProjectHistorySession('first')).toBe(first)
  for (let index = 11; index < 23; index += 1) getProjectHistorySession(`project-${index}`)
  expect(getProjectHistorySession('first')).not.toBe(first)
})

function writeProgress(document: CanvasDocument, step: number): CanvasDocument {
  const windows = document.windows.map((window) => ({ ...window, data: { ...window.data, generation: step } }))
  return { ...document, windows }
}

function storeAndLoad(document: CanvasDocument): CanvasDocument {
  return JSON.parse(JSON.stringify(document)) as CanvasDocument
}

/** Without what undo leaves alone: the times, which node is in front, and the progress of generations. */
function contentOf({ windows, connections, groups }: CanvasDocument): object {
  const withoutTimes = { updatedAt: undefined }
  return storeAndLoad({
    windows: windows.map((window) => ({ ...window, ...withoutTimes, zIndex: 0, data: { ...window.data, generation: undefined } })),
    connections,
    groups: groups.map((group) => ({ ...group, ...withoutTimes })),
  } as unknown as CanvasDocument)
}

test('takes a new name back with a picture that came since, and never without the shots that use it', () => {
  const storyboard = (name: string, visualDescription: string, imageBlobHash?: string) => {
    const characters = [createSampleAsset({ id: 'one', name, imageBlobHash })]
    const shots = [createSampleShot({ index: 1, visualDescription })]
    return withNode({ type: 'script', data: { script: createSampleScript(shots, { characters }) } })
  }
  const history = new CanvasHistoryManager()
  history.record(storyboard('Mara', 'Mara waits.'), storyboard('Nora', 'Nora waits.'), recordedCanvasHistoryCommit('script.update'))
  const undone = history.undo(storyboard('Nora', 'Nora waits.', 'made'))
  expect(undone?.windows[0]?.data).toEqual(storyboard('Mara', 'Mara waits.', 'made').windows[0]!.data)
  const rewritten = storyboard('Mara', 'Mara runs.', 'made')
  expect(history.redo(rewritten)).toBe(rewritten)
})
