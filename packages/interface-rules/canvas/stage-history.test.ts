import { expect, test } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { type JsonRecord, toList, toRecord } from '#schema/record-reading'
import { CanvasHistoryManager } from './canvas-history-manager'

type Stage = Record<string, JsonRecord>

const stageOf = (actors: Stage) => {
  const objects = Object.entries(actors).map(([id, fields]) => ({ id, ...fields }))
  return createSampleDocument([createSampleWindow({ id: 'stage', type: 'director-stage', data: { objects } })])
}
const actorsOf = (document: CanvasDocument | undefined): Stage =>
  Object.fromEntries(toList(document?.windows[0]?.data.objects).map((item) => [toRecord(item).id, { ...toRecord(item), id: undefined }]))

/** The history of a stage whose actors were each of these in turn. */
function historyOf(...states: Stage[]) {
  const history = new CanvasHistoryManager()
  for (const [index, after] of states.slice(1).entries())
    history.record(stageOf(states[index]!), stageOf(after), recordedCanvasHistoryCommit('director-stage.edit', { screen: 'stage' }))
  return history
}

test('undo and redo on a stage leave alone what another computer has arranged there since', () => {
  const [start, moved] = [{ x: 0 }, { x: 1 }]
  const other = { name: 'Mio' }
  const history = historyOf({ haru: start, girl: {} }, { haru: moved, girl: {} }, { haru: moved, girl: {}, lamp: {} })
  const once = history.undo(stageOf({ haru: moved, girl: other, lamp: {}, boat: {} }), 'stage')
  const twice = history.undo(once!, 'stage')
  const again = history.redo(history.redo(twice!, 'stage')!, 'stage')
  expect([once, twice, again].map(actorsOf)).toEqual([
    { haru: moved, girl: other, boat: {} },
    { haru: start, girl: other, boat: {} },
    { haru: moved, girl: other, boat: {}, lamp: {} },
  ])
})

test('a step whose actor another computer has moved since is passed over', () => {
  const history = historyOf({ haru: { x: 0 }, girl: { x: 0 } }, { haru: { x: 0 }, girl: { x: 1 } }, { haru: { x: 1 }, girl: { x: 1 } })
  expect(actorsOf(history.undo(stageOf({ haru: { x: 5 }, girl: { x: 1 } }), 'stage'))).toEqual({ haru: { x: 5 }, girl: { x: 0 } })
})
