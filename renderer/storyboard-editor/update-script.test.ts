import { expect, test } from 'vitest'
import { readCompositionClips } from '#schema/canvas/composition/composition-clip'
import { asNode } from '#schema/canvas/node-data'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { sampleCharacter, sampleWorld } from '#schema/canvas/world-assets/sample-world'
import type { GeneratedScript } from '#schema/production/generated-script'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { deleteShot, planShotMerge } from '#schema/scripts/shots/shot-arrangement'
import { createDurationPatch } from '#schema/scripts/shots/shot-patches'
import { updateShot } from '#schema/scripts/shots/shot-updates'
import { attachSingleShotTimeline } from '#schema/scripts/shots/timeline-segment'
import {
  applyOptimizedScriptShotPrompt,
  createScriptShotStoryboardSignature,
  createUserScriptShotFinalPromptUpdate,
  recordPromptAnswer,
  type ScriptEdit,
} from '#interface-rules/script-prompts/index'
import { createTestEditor } from '../workbench/editor/test-editor'
import { updateScript } from './update-script'

const mergeShots = (targetId: string, sourceId: string) => (script: GeneratedScript) =>
  planShotMerge(script, { targetId, sourceId }, () => 'new')!.script

function openCanvas() {
  const rows = [1, 2, 3, 4].map((index) => createSampleShot({ index, visualDescription: `Picture ${index}`, lightingMood: 'Dusk' }))
  const shots = rows.map((row) => attachSingleShotTimeline(row))
  const source = { sourceScriptWindowId: 'script', sourceScriptShotId: 'shot-1', sourceScriptShotIndex: 1 }
  const editor = createTestEditor({
    windows: [
      createSampleWindow({ id: 'script', type: 'script', data: { script: createSampleScript(shots, { editorialShots: rows }) } }),
      createSampleWindow({ id: 'video', type: 'video-generation', data: { ...source, status: 'complete', promptSource: 'script' } }),
    ],
  })
  const read = () => asNode(editor.documentRef.current.windows[0], 'script')!.data.script!
  const write = (script: GeneratedScript) => editor.updateScriptNodeScriptWithoutHistory('script', script)
  function changeShot(shotId: string, change: (shot: GeneratedScript['shots'][number]) => GeneratedScript['shots'][number]) {
    write({ ...read(), shots: read().shots.map((shot) => (shot.id === shotId ? change(shot) : shot)) })
  }
  return {
    editor,
    read,
    write,
    readVideo: () => editor.documentRef.current.windows[1]!.data,
    edit: (edit: ScriptEdit) => updateScript(editor, 'script', edit),
    compose: (shotId: string, prompt = 'Paid for.') =>
      changeShot(shotId, (shot) => applyOptimizedScriptShotPrompt(shot, { prompt }, read())),
    type: (shotId: string, text: string) => changeShot(shotId, (shot) => ({ ...shot, ...createUserScriptShotFinalPromptUpdate(text) })),
  }
}

const paid = (finalPromptStatus: string) => ({ finalPrompt: expect.stringContaining('Paid for.'), finalPromptStatus })

test('a deletion is undone and redone whole, and a prompt that arrived meanwhile stays ready', () => {
  const { editor, read, readVideo, edit, compose } = openCanvas()
  edit((script) => deleteShot(script, 'shot-1'))
  compose('shot-4')
  editor.undo()
  expect(read().shots).toMatchObject([{ id: 'shot-1' }, { index: 2 }, { index: 3 }, { index: 4, ...paid('ready') }])
  expect(read().editorialShots).toHaveLength(4)
  expect(readVideo()).toMatchObject({ sourceScriptShotId: 'shot-1' })
  expect(readVideo().sourceScriptShotMissing).toBeUndefined()

  compose('shot-3')
  editor.redo()
  expect(read().shots).toMatchObject([{ id: 'shot-2' }, paid('ready'), paid('ready')])
  expect(readVideo()).toMatchObject({ sourceScriptShotId: 'shot-1', sourceScriptShotMissing: true })
})

test('whoever an edit brings into the storyboard from its World leaves it again when that is undone', () => {
  const { editor, read, edit } = openCanvas()
  editor.set({ activeWorld: sampleWorld({ characters: [sampleCharacter()] }) })
  const before = read()
  edit((script) => updateShot(script, 'shot-1', () => ({ visualDescription: 'Ann waits.' })))
  const [ann] = read().characters.slice(before.characters.length)
  expect(ann).toMatchObject({ name: 'Ann', promotedEntityId: 'ann' })
  expect(read().shots[0]!.referencedAssetIds).toContain(ann!.id)
  editor.undo()
  expect(read()).toEqual(before)
})

test('a video that knows only the number of its shot stays with it when an earlier shot is deleted', () => {
  const { editor, readVideo, edit } = openCanvas()
  editor.updateWindowDataWithoutHistory(editor.documentRef.current.windows[1]!.id, {
    sourceScriptShotId: undefined,
    sourceScriptShotIndex: 2,
  })
  edit((script) => deleteShot(script, 'shot-1'))
  expect(readVideo()).toMatchObject({ sourceScriptShotIndex: 1 })
  edit((script) => deleteShot(script, 'shot-2'))
  expect(readVideo()).toMatchObject({ sourceScriptShotMissing: true })
})

test('prompts that were composed from an undone text are kept as out of date, until it is redone', () => {
  const { editor, read, edit, compose } = openCanvas()
  edit((script) => updateShot(script, 'shot-1', () => ({ lightingMood: 'Noon' })))
  for (const shotId of ['shot-1', 'shot-2', 'shot-4']) compose(shotId)
  const composed = read()
  editor.undo()
  expect(read().shots).toMatchObject([{ lightingMood: 'Dusk', ...paid('stale') }, paid('stale'), {}, paid('ready')])
  expect(read().editorialShots?.[0]).toMatchObject({ lightingMood: 'Dusk' })
  editor.redo()
  expect(read()).toEqual(composed)
})

test('undo brings back the prompts that were written from what it restores, and redo those that were written since', () => {
  const { editor, read, edit, compose, type } = openCanvas()
  const compose12 = (prompt: string) => ['shot-1', 'shot-2'].forEach((shotId) => compose(shotId, prompt))
  const show = (visualDescription: string) => edit((script) => updateShot(script, 'shot-1', () => ({ visualDescription })))
  const prompts = () => read().shots.map(({ finalPrompt = '', finalPromptStatus }) => `${finalPrompt.slice(0, 6)} ${finalPromptStatus}`)
  compose12('First.')
  show('A harbour')
  compose12('Second.')
  show('A quay')
  compose12('Third.')
  editor.undo()
  expect(prompts().slice(0, 2)).toEqual(['Second ready', 'Second ready'])
  editor.undo()
  expect(prompts().slice(0, 2)).toEqual(['First. ready', 'First. ready'])
  editor.redo()
  expect(prompts().slice(0, 2)).toEqual(['Second ready', 'Second ready'])
  // The same words typed by hand are the same words.
  show('Picture 1')
  expect(prompts().slice(0, 2)).toEqual(['First. ready', 'First. ready'])

  show('A pier')
  type('shot-1', 'Mine.')
  show('Picture 1')
  expect(prompts()[0]).toBe('Mine. stale')
})

test('a prompt is ready again once its shot and the neighbours are what it was written from', () => {
  const { read, edit, compose } = openCanvas()
  for (const shotId of ['shot-1', 'shot-2', 'shot-3']) compose(shotId)
  const statuses = () => read().shots.map((shot) => shot.finalPromptStatus)
  const show = (visualDescription: string) => edit((script) => updateShot(script, 'shot-1', () => ({ visualDescription })))
  show('A harbour')
  expect(statuses().slice(0, 3)).toEqual(['stale', 'stale', 'ready'])
  show('A quay')
  show('Picture 1')
  expect(statuses().slice(0, 3)).toEqual(['ready', 'ready', 'ready'])
})

test('a paid answer is kept when a neighbour was edited meanwhile, and fits when only the numbers have moved on', () => {
  const { editor, read, edit } = openCanvas()
  const tasks = ['shot-2', 'shot-4'].map((id) => {
    const sourceSignature = createScriptShotStoryboardSignature(read().shots.find((shot) => shot.id === id)!, read())
    return [id, { runId: id, sourceSignature }] as const
  })
  editor.updateWindowData('script', { promptCompositionTasks: Object.fromEntries(tasks) })
  edit((script) => deleteShot(script, 'shot-1'))
  const { data } = asNode(editor.documentRef.current.windows[0], 'script')!
  const answered = tasks.map(([id, task]) => recordPromptAnswer(data, id, task, { prompt: 'Paid for.' })?.script?.shots)
  expect(answered[0]?.[0]).toMatchObject(paid('stale'))
  expect(answered[1]?.[2]).toMatchObject(paid('ready'))
})

test("an undone merge brings back the units' own prompts, and redo that of the merged one", () => {
  const { editor, read, edit, type } = openCanvas()
  type('shot-1', 'Alone.')
  edit(mergeShots('shot-1', 'shot-2'))
  type('shot-1', 'Together.')
  editor.undo()
  expect(read().shots).toMatchObject([{ finalPrompt: 'Alone.', finalPromptStatus: 'ready' }, { id: 'shot-2' }, {}, {}])
  editor.redo()
  expect(read().shots).toMatchObject([{ finalPrompt: 'Together.', finalPromptStatus: 'ready' }, {}, {}])
})

test('nothing of an edit is undone once the shots have been grouped anew', () => {
  const { editor, read, readVideo, edit, write } = openCanvas()
  edit((script) => deleteShot(script, 'shot-1'))
  write(mergeShots('shot-3', 'shot-4')(read()))
  const regrouped = read()
  editor.undo()
  expect(read()).toEqual(regrouped)
  expect(readVideo()).toMatchObject({ sourceScriptShotId: 'shot-1', sourceScriptShotMissing: true })
})

test('the film follows its storyboard: deleted shots leave it, merged ones stay until they are made, and longer ones play longer', () => {
  const rows = [1, 2, 3].map((index) => createSampleShot({ index, durationSeconds: 4, editorialDurationSeconds: 2.5 }))
  const shots = rows.map((row) => attachSingleShotTimeline(row))
  const clip = ({ id, index }: GeneratedScript['shots'][number]) =>
    createSampleWindow({
      ...{ id: `clip-${index}`, type: 'video-generation' },
      data: {
        ...{ sourceScriptWindowId: 'script', sourceScriptShotId: id, sourceScriptShotIndex: index, status: 'complete' },
        ...{ videoBlobHash: `sha256:${id}`, videoResultDurationSeconds: 4, editorialDurationSeconds: 2.5 },
      },
    })
  const editor = createTestEditor({
    windows: [
      createSampleWindow({ id: 'script', type: 'script', data: { script: createSampleScript(shots, { editorialShots: rows }) } }),
      ...rows.map(clip),
      createSampleWindow({ id: 'film', type: 'composition' }),
    ],
    connections: rows.map(({ id, index }) => ({ id, fromWindowId: `clip-${index}`, toWindowId: 'film', createdAt: `${index}` })),
  })
  editor.updateWindowDataWithoutHistory('film', { aspectRatioId: '16:9' })
  const film = () =>
    readCompositionClips(editor.documentRef.current.windows.at(-1)!.data.clips).map(({ sourceWindowId, trimEnd }) => [
      sourceWindowId,
      trimEnd,
    ])
  const whole = [1, 2, 3].map((at) => [`clip-${at}`, 2.5])
  expect(film()).toEqual(whole)

  updateScript(editor, 'script', (script) => deleteShot(script, 'shot-2'))
  expect(film()).toEqual([whole[0], whole[2]])
  expect(editor.documentRef.current.windows).toHaveLength(5)
  editor.undo()
  expect(film()).toEqual(whole)

  updateScript(editor, 'script', mergeShots('shot-1', 'shot-2'))
  expect(film()).toEqual(whole)
  editor.undo()
  updateScript(editor, 'script', (script) => updateShot(script, 'shot-3', (unit) => createDurationPatch(unit, 7)))
  expect(film()).toEqual([whole[0], whole[1], ['clip-3', 4]])
  editor.updateWindowDataWithoutHistory('clip-3', { videoBlobHash: 'sha256:longer', videoResultDurationSeconds: 7 })
  expect(film().at(-1)).toEqual(['clip-3', 7])
})
