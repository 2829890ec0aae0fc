import { expect, test } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { isCompositionClipExportable } from '#schema/canvas/composition/clip-ranges'
import { type CompositionClip, readCompositionClips } from '#schema/canvas/composition/composition-clip'
import { compactMainTrackClips } from '#schema/canvas/composition/main-track'
import { createSampleClip as clip } from '#schema/canvas/composition/sample-clip'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { editClip, moveClip, replaceClip, splitClip } from '#timeline/timeline-edits'
import { CanvasHistoryManager } from './canvas-history-manager'

type Clips = readonly CompositionClip[]

const FILM = compactMainTrackClips([clip('a', { trimEnd: 2 }), clip('b'), clip('c')])
const named = (id: string, clips: Clips = FILM) => clips.find((other) => other.id === id)!
const filmOf = (clips: Clips) => createSampleDocument([createSampleWindow({ id: 'film', type: 'composition', data: { clips } })])
const clipsOf = (document: CanvasDocument | undefined) => readCompositionClips(document?.windows[0]?.data.clips)
const orderOf = (clips: Clips) => clips.map(({ id }) => id).join(' ')

/** The history of a film whose clips were each of these lists in turn. */
function historyOf(...states: Clips[]) {
  const history = new CanvasHistoryManager()
  for (const [index, after] of states.slice(1).entries())
    history.record(filmOf(states[index]!), filmOf(after), recordedCanvasHistoryCommit('composition.edit', { screen: 'film' }))
  return history
}

test('undo and redo leave alone what has come to the film since', () => {
  const moved = moveClip(FILM, named('a'), 0, 20)
  const deleted = replaceClip(moved, named('c'))
  const history = historyOf(FILM, moved, deleted)
  const louder = deleted.map((other) => (other.id === 'a' ? { ...other, volume: 2 } : other))
  const once = history.undo(filmOf(compactMainTrackClips([...louder, clip('upload', { startOffset: 99 })])))!
  const twice = history.undo(once)!
  const again = history.redo(twice)!
  expect([once, twice, again].map((document) => orderOf(clipsOf(document)))).toEqual(['b c a upload', 'a b c upload', 'b c a upload'])
  expect(named('a', clipsOf(twice)).volume).toBe(2)
})

test.each<{ name: string; step: Partial<CompositionClip>; since: Partial<CompositionClip>; expected: Partial<CompositionClip> }>([
  {
    name: 'a trim that was typed',
    step: { trimStart: 1 },
    since: { trimEnd: 1.5 },
    expected: { trimStart: 0, trimEnd: 1.5, trimSource: 'manual' },
  },
  { name: 'a start behind the earlier end', step: { trimEnd: 6 }, since: { trimStart: 5 }, expected: { trimStart: 5, trimEnd: 5.1 } },
  {
    name: 'a crossfade too long for the earlier length',
    step: { trimEnd: 6 },
    since: { transitionIn: { type: 'crossfade', durationSeconds: 2 } },
    expected: { trimEnd: 2, transitionIn: { type: 'crossfade', durationSeconds: 1 } },
  },
])('undo goes around $name since, and the film can be exported', ({ step, since, expected }) => {
  const before = clip('a', { trimEnd: 2, trimSource: 'source_editorial' })
  const after = editClip(before, step)
  const clips = clipsOf(historyOf([before], [after]).undo(filmOf([editClip(after, since)])))
  expect(clips).toMatchObject([expected])
  expect(clips.every(isCompositionClipExportable)).toBe(true)
})

test('undo takes back a trim that the clip sync has moved by a hair', () => {
  const before = clip('a', { trimStart: 0.2 })
  const history = historyOf([before], [{ ...before, trimEnd: 0.3 }])
  expect(clipsOf(history.undo(filmOf([{ ...before, trimEnd: 0.2 + 0.1 }])))).toEqual([before])
})

test('one undo takes back the last edit of which something is left', () => {
  const trimmed = replaceClip(FILM, named('a'), editClip(named('a'), { trimEnd: 1 }))
  const split = splitClip(trimmed, named('b', trimmed), 3.5, 'new')
  const history = historyOf(FILM, trimmed, split)
  const left = compactMainTrackClips(split.filter(({ id }) => id !== 'b' && id !== 'new'))
  expect(named('a', clipsOf(history.undo(filmOf(left))))).toMatchObject({ trimEnd: 2 })
  expect(history.getState().canUndo).toBe(false)
})

test("on a node's own screen only what was done there is undone", () => {
  const history = historyOf(FILM, FILM.slice(1), FILM.slice(2))
  const before = filmOf(FILM.slice(2))
  const after = { ...before, windows: [...before.windows, createSampleWindow({ id: 'capture' })] }
  history.record(before, after, recordedCanvasHistoryCommit('director-stage.capture'))
  expect(history.undo(after, 'stage')).toBeUndefined()
  const undone = history.undo(after, 'film')!
  expect([orderOf(clipsOf(undone)), undone.windows.length]).toEqual(['b c', 2])
  expect(history.getState()).toMatchObject({ undoCount: 2, redoScreens: ['film'] })
  expect(orderOf(clipsOf(history.redo(undone, 'film')))).toBe('c')
})
