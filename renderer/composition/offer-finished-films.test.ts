import { expect, onTestFinished, test, vi } from 'vitest'
import { createSampleConnection, createSampleWindow } from '#schema/canvas/sample-canvas'
import { storedPosters } from '../foundation/media'
import { appToast } from '../foundation/toasts'
import { createTestEditor } from '../workbench/editor/test-editor'
import { compositionDialog } from './composition-workflow'
import { offerFinishedFilms } from './offer-finished-films'

test('a finished film is offered until the cutting room is open, and not to whoever is there already', async () => {
  const [offer, withdraw] = [vi.spyOn(appToast, 'success'), vi.spyOn(appToast, 'dismiss')]
  const made = { videoBlobHash: 'sha256:clip', videoResultDurationSeconds: 4 }
  const clip = (id: string, data = {}) => createSampleWindow({ id, type: 'video-generation', data })
  const film = createSampleWindow({ id: 'film', type: 'composition', data: { expectedShotCount: 2 } })
  const editor = createTestEditor(
    { windows: [clip('one', made), clip('two'), film], connections: ['one', 'two'].map((id) => createSampleConnection(id, 'film')) },
    { canvasLoad: { status: 'ready', error: undefined } },
  )
  onTestFinished(offerFinishedFilms(editor))
  const finish = () => {
    editor.updateWindowDataWithoutHistory('two', { videoBlobHash: '' })
    editor.updateWindowDataWithoutHistory('two', made)
  }
  finish()
  await expect.poll(() => offer.mock.calls).toHaveLength(1)
  compositionDialog.set(editor, { windowId: 'film' })
  expect(withdraw).toHaveBeenCalledWith('film-film')
  finish()
  await storedPosters.settle()
  expect(offer).toHaveBeenCalledOnce()
})
