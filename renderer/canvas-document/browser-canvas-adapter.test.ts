/*
 * Runs the browser adapters against real localStorage and, for shared work, a real
 * BroadcastChannel between two adapters in one page. Both tests clear the storage at the end,
 * since they use the same key.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { createCollaborationCanvasAdapter, createSoloCanvasAdapter } from './browser-canvas-adapter'

const storageKey = 'tovan-studio-project-document:tabs'
const user = (id: string) => ({ id, name: id, color: 'blue' })
const document = createSampleDocument([createSampleWindow({ id: 'lamp' })], { mode: 'collaboration' })

test('tabs with the same project show each other’s canvas and people', async () => {
  onTestFinished(() => localStorage.clear())
  // An adapter joins the channel when it gets its first listener, so a tab has to subscribe before
  // it can send or receive. Unsubscribing at the end closes the channel again.
  const openTab = (id: string) => {
    const tab = createCollaborationCanvasAdapter({ mode: 'collaboration', currentUser: user(id), storageKey })
    const listener = vi.fn<Parameters<typeof tab.subscribe>[0]>()
    onTestFinished(tab.subscribe(listener))
    return { tab, listener }
  }
  const [mei, ben] = [openTab('mei'), openTab('ben')]
  await mei.tab.save(document)
  // Messages arrive later, hence the waiting. Ben sees himself alone, because saving sends the
  // document and no presence.
  await vi.waitFor(() => expect(ben.listener.mock.lastCall?.[0]).toEqual({ document, presence: [user('ben')] }))
  ben.tab.updatePresence({ ...user('ben'), cursor: { x: 1, y: 2 } })
  await vi.waitFor(() => expect(mei.listener.mock.lastCall?.[0].presence.map(({ id }) => id)).toEqual(['mei', 'ben']))
})

test('what can’t be read in the browser’s storage is not written over', async () => {
  onTestFinished(() => localStorage.clear())
  // Broken off in the middle, so it is not valid JSON.
  localStorage.setItem(storageKey, '{"windows":[{"id"')
  const tab = createSoloCanvasAdapter({ mode: 'solo', currentUser: user('mei'), storageKey })
  expect((await tab.load()).document.windows).toEqual([])
  await tab.save(document)
  // The document was made for collaboration; it comes back as solo because the adapter reads
  // storage with its own mode.
  expect((await tab.load()).document).toEqual({ ...document, mode: 'solo' })
  // Searches the values and not a key, so the test doesn't depend on where the unreadable text is
  // put.
  expect(Object.values(localStorage)).toContain('{"windows":[{"id"')
})
