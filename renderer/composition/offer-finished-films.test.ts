/*
 * Checks when the notice of a finished film appears, when it is withdrawn and whether the film
 * gets selected. setUp builds a film that waits for the second of two clips, and finish() supplies
 * that clip. Notices come only after the posters have settled, so the tests poll for one that
 * should come, and settle the posters themselves before they say that none came.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createSampleConnection, createSampleWindow } from '#schema/canvas/sample-canvas'
import { storedPosters } from '../foundation/media'
import { appToast } from '../foundation/toasts'
import { createTestEditor } from '../workbench/editor/test-editor'
import { assistantComposerOpen } from '../workbench/features/assistant-slots'
import type { CanvasNodeMediaPreviewRecord } from '../workbench/media-preview/canvas-node-media-preview'
import { compositionDialog } from './composition-workflow'
import { offerFinishedFilms } from './offer-finished-films'

function setUp() {
  const [offer, withdraw] = [vi.spyOn(appToast, 'success'), vi.spyOn(appToast, 'dismiss')]
  // The spies sit on the one shared appToast, so calls from an earlier test have to be cleared.
  offer.mockClear()
  const made = { videoBlobHash: 'sha256:clip', videoResultDurationSeconds: 4 }
  const clip = (id: string, data = {}) => createSampleWindow({ id, type: 'video-generation', data })
  const film = createSampleWindow({ id: 'film', type: 'composition', data: { expectedShotCount: 2 } })
  // The canvas has to count as loaded, since changes are passed over while it isn't ready.
  const editor = createTestEditor(
    { windows: [clip('one', made), clip('two'), film], connections: ['one', 'two'].map((id) => createSampleConnection(id, 'film')) },
    { canvasLoad: { status: 'ready', error: undefined } },
  )
  onTestFinished(offerFinishedFilms(editor))
  // Takes the second clip's video away before giving it back, so each call leads the film from
  // waiting to ready and can be used repeatedly.
  const finish = () => {
    editor.updateWindowDataWithoutHistory('two', { videoBlobHash: '' })
    editor.updateWindowDataWithoutHistory('two', made)
  }
  return { editor, offer, withdraw, finish }
}

test('a finished film is offered until the cutting room is open, and not to whoever is there already', async () => {
  const { editor, offer, withdraw, finish } = setUp()
  finish()
  await expect.poll(() => offer.mock.calls).toHaveLength(1)
  compositionDialog.set(editor, { windowId: 'film' })
  expect(withdraw).toHaveBeenCalledWith('film-film')
  // The film becomes ready again, but its dialog is open now, so the count below stays at one.
  finish()
  await storedPosters.settle()
  expect(offer).toHaveBeenCalledOnce()
})

test('its notice lies over no clip that is open large, and comes when that is closed', async () => {
  const { editor, offer, withdraw, finish } = setUp()
  const mediaPreview: CanvasNodeMediaPreviewRecord = {
    ...{ kind: 'video', src: 'tovan-asset://clip', title: 'One', windowId: 'one' },
    anchorRect: { left: 0, top: 0, width: 1, height: 1 },
  }
  editor.set({ mediaPreview })
  finish()
  await storedPosters.settle()
  expect(offer).not.toHaveBeenCalled()
  // Closing the preview makes up for the postponed notice, without another change to the film.
  editor.set({ mediaPreview: null })
  await expect.poll(() => offer.mock.calls).toHaveLength(1)
  editor.set({ mediaPreview })
  expect(withdraw).toHaveBeenCalledWith('film-film')
})

test('it is selected, but not while a message to the assistant is written, which it would become a part of', async () => {
  const { editor, offer, finish } = setUp()
  assistantComposerOpen.set(editor, true)
  finish()
  await expect.poll(() => offer.mock.calls).toHaveLength(1)
  // Selecting comes before the toast, so by now a selection would already show.
  expect(editor.get().selectedWindowId).toBeNull()
  assistantComposerOpen.set(editor, false)
  finish()
  await expect.poll(() => editor.get().selectedWindowId).toBe('film')
})

test('a new shot that joins a finished clip leaves nothing to offer, since that clip has to be made anew', async () => {
  const { editor, offer, finish } = setUp()
  finish()
  await expect.poll(() => offer.mock.calls).toHaveLength(1)
  // With 3 shots expected the film waits again, and with 2 it is ready, but its count of ready
  // shots hasn't grown, so no notice is due.
  editor.updateWindowDataWithoutHistory('film', { expectedShotCount: 3 })
  editor.updateWindowDataWithoutHistory('film', { expectedShotCount: 2 })
  await storedPosters.settle()
  expect(offer).toHaveBeenCalledOnce()
})
