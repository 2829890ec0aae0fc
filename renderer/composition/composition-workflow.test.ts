/*
 * Checks what an export leaves on a composition node when the node is edited or deleted meanwhile,
 * when a file can't be read or when media is absent, and how undo treats a clip moved to the main
 * track. The store call that makes the film and the list of absent media are mocked. startExport
 * holds an export open, so that a test can change the document before it lets the film arrive.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createSampleClip } from '#schema/canvas/composition/sample-clip'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { appToast } from '../foundation/toasts'
import { createTestEditor } from '../workbench/editor/test-editor'
import { compositionWorkflow } from './composition-workflow'

const composeVideo = vi.hoisted(() => vi.fn())
/**
 * Needs no hoisting, as it is read only when localStore() is called. It has to return a function,
 * since the workflow calls the result to stop listening.
 */
const onVideoCompositionProgress = () => () => {}
vi.mock('../library/local-store', async (original) => ({
  ...(await original<object>()),
  localStore: () => ({ composeVideo, onVideoCompositionProgress }),
}))
/**
 * The mock hands out this very object, so a test fills it and has to empty it in place.
 */
const absent = vi.hoisted((): Record<string, 'coming' | 'unsent'> => ({}))
vi.mock('../foundation/media', async (original) => ({ ...(await original<object>()), listAbsentMedia: () => absent }))

/**
 * Returns while the export still runs: runComposition gets as far as composeVideo in the same
 * turn, and `answer` resolves the promise it waits for there. finish() lets the film arrive and
 * waits until the outcome has been handled.
 */
function startExport() {
  const editor = createTestEditor({
    windows: [createSampleWindow({ id: 'film', type: 'composition', data: { clips: [createSampleClip('a')] } })],
  })
  let answer: (film: object) => void
  composeVideo.mockReturnValue(new Promise((resolve) => (answer = resolve)))
  const ended = compositionWorkflow(editor).runComposition('film')
  return {
    editor,
    readFilm: () => editor.documentRef.current.windows[0]?.data,
    finish: () => {
      answer({ blobHash: `sha256:${'0'.repeat(64)}`, exportPath: 'film.mp4' })
      return ended
    },
  }
}

test('an export that an edit has detached writes only its record, has no second one beside it, and undo does not bring it back', async () => {
  const { editor, readFilm, finish } = startExport()
  compositionWorkflow(editor).updateCompositionClips('film', [createSampleClip('a', { trimEnd: 3 })])
  await compositionWorkflow(editor).runComposition('film')
  expect(composeVideo).toHaveBeenCalledOnce()
  await finish()
  // The outcome stays out of the undo history, so this takes back the trim: trimEnd goes from 3 to
  // 6, and the record stays complete.
  editor.undo()
  expect(readFilm()).toMatchObject({ status: 'idle', clips: [{ trimEnd: 6 }], exportHistory: [{ status: 'complete' }] })
})

test('a composition that was deleted during its export learns the outcome when undo brings it back', async () => {
  const { editor, readFilm, finish } = startExport()
  editor.saveDocument({ ...editor.documentRef.current, windows: [] }, recordedCanvasHistoryCommit('node.delete'))
  await finish()
  editor.undo()
  // finish() ended without a write, because the node was gone. The write follows in a promise once
  // undo has restored it, hence the poll.
  await expect.poll(readFilm).toMatchObject({ status: 'complete', exportHistory: [{ status: 'complete' }] })
})

test('an export that fails for a file names its clip', async () => {
  const hash = 'ab'.repeat(32)
  const music = createSampleClip('music', { blobHash: `sha256:${hash}`, mediaKind: 'audio', track: 101, label: 'theme.mp3' })
  const clips = [createSampleClip('a', { label: 'Lamp' }), music]
  const editor = createTestEditor({ windows: [createSampleWindow({ id: 'film', type: 'composition', data: { clips } })] })
  // The path holds the bare hash without its sha256: prefix, which is enough to find the sound and
  // its label.
  composeVideo.mockRejectedValue(new Error(`/store/sha256/ab/${hash}.mp3: The file of a sound can't be read.`))
  await compositionWorkflow(editor).runComposition('film')
  const { status, composeError } = editor.documentRef.current.windows[0]!.data
  expect([status, composeError]).toEqual(['failed', expect.stringMatching(/^This can’t be read: theme\.mp3\n/)])
})

test('an export waits for clips that only another device has, and names them', async () => {
  const clips = ['Lamp', 'Quay', 'Gulls'].map((label) => createSampleClip(label, { label, blobHash: `sha256:${label}` }))
  Object.assign(absent, { 'sha256:Quay': 'coming', 'sha256:Gulls': 'unsent' })
  onTestFinished(() => {
    for (const blobHash of Object.keys(absent)) delete absent[blobHash]
  })
  const editor = createTestEditor({ windows: [createSampleWindow({ id: 'film', type: 'composition', data: { clips } })] })
  const tell = vi.spyOn(appToast, 'error')
  // The tests of this file share the mock, so earlier calls have to go before their absence can be
  // checked.
  composeVideo.mockClear()
  await compositionWorkflow(editor).runComposition('film')
  expect(composeVideo).not.toHaveBeenCalled()
  expect(tell).toHaveBeenCalledWith('The film is not ready to be exported.', {
    description: 'Still on the way from your other device: Quay\nNot in the cloud yet, only on your other device: Gulls',
  })
})

test('undo brings an overlay that was put on the main track back to its own time', () => {
  const overlay = createSampleClip('over', { track: 1, startOffset: 7 })
  const clips = [createSampleClip('a'), createSampleClip('b', { startOffset: 6 }), overlay]
  const editor = createTestEditor({ windows: [createSampleWindow({ id: 'film', type: 'composition', data: { clips } })] })
  const workflow = compositionWorkflow(editor)
  // The moved clip still says startOffset 7. Compacting puts it behind two clips of 6 seconds
  // each, at 12.
  workflow.updateCompositionClips('film', [clips[0]!, clips[1]!, { ...overlay, track: 0 }])
  expect(workflow.readClips('film')).toMatchObject([{ id: 'a' }, { id: 'b' }, { id: 'over', track: 0, startOffset: 12 }])
  editor.undoOnScreen('film')
  expect(workflow.readClips('film')).toMatchObject([{ id: 'a' }, { id: 'b' }, { id: 'over', track: 1, startOffset: 7 }])
})
