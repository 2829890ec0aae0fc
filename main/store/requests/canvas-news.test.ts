import { expect, test } from 'vitest'
import { applyCanvasChanges, findCanvasChanges } from '#schema/canvas/canvas-changes'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { openTestRequests } from './test-requests'

test('a page whose save of a large canvas comes second gets what is new, not the whole canvas', async () => {
  const { store, localStore } = openTestRequests()
  const { id } = store.projects.createProject('Dawn')
  const novel = createSampleWindow({ id: 'novel', data: { text: 'Rain over the harbour. '.repeat(50_000) } })
  const canvas = (...ids: string[]) => createSampleDocument([novel, ...ids.map((window) => createSampleWindow({ id: window }))])
  for (const document of [canvas(), canvas('agent')]) store.canvas.saveCanvasDocument(id, document)
  const refused = await localStore.saveCanvasChanges(id, findCanvasChanges(canvas(), canvas('page')), 1)
  expect(refused).toMatchObject({ saved: false, snapshot: null, news: { revision: 2 } })
  expect(refused.news?.changes.document.windows).toHaveLength(1)
  expect(applyCanvasChanges(canvas(), refused.news!.changes)).toEqual(canvas('agent'))
})
