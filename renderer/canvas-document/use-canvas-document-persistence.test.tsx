/*
 * Runs the persistence hook in a real page, with a small workbench on top of the test store.
 * Clicks change the document through the hook, and the tests compare what the page shows with what
 * the store holds. Setting `store.fail` makes requests fail until it is set back. Rendering again
 * with another name or world plays the part of the program around the canvas.
 */
import { StrictMode, useRef, useState } from 'react'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { ignoredCanvasHistoryCommit, recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import type { CanvasSnapshot } from '#schema/canvas/canvas-snapshot'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import type { WorldBundle } from '#schema/records/world'
import { sampleCharacter, sampleWorld } from '#schema/canvas/world-assets/sample-world'
import { I18nProvider } from '../foundation/texts/i18n'
import { Toaster } from '../foundation/toasts'
import { provideLocalStore } from '../library/test-bridge'
import { resolveWorldAssetWindows } from '../library/worlds/world-asset-windows'
import { CanvasLoadFailure } from './canvas-load-failure'
import { TestCanvasStore } from './test-canvas'
import { useCanvasAdapter } from './use-canvas-adapter'
import { useCanvasDocumentPersistence } from './use-canvas-document-persistence'

const user = { id: 'mei', name: 'Mei', color: 'blue' }
const empty = createSampleDocument([])
/**
 * These stay outside the component so that they are the same objects in each render; new ones
 * would look like changes to hooks that compare by identity.
 */
const worldAssetRules = { resolveWorldAssetWindows, resolveWorldAssetCanonicalData: () => null }
const noStates = new Map()
const noDrafts: never[] = []
const tellWorld = vi.fn()
/**
 * Gathers titles during rendering. As a set it counts different titles, so the second render that
 * StrictMode adds makes no difference.
 */
const drawnTitles = new Set<string>()

/** A workbench that lists the titles of its nodes. */
function Canvas({ projectId, name, world = null }: { projectId: string; name: string; world?: WorldBundle | null }) {
  const project = { id: projectId, name, documentStorageKey: `canvas:${projectId}` }
  const [{ document }, setSnapshot] = useState<CanvasSnapshot>({ document: empty, presence: [] })
  const documentRef = useRef<CanvasDocument>(document)
  const adapter = useCanvasAdapter({ project, mode: 'solo', currentUser: user })
  const canvas = useCanvasDocumentPersistence({
    ...{ adapter, currentUser: user, project, document, documentRef, setSnapshot },
    ...{ activeWorld: world, worldAssetGenerationStateByKey: noStates, projectDraftAssets: noDrafts },
    ...{ onProjectTouched: () => {}, upsertWorldAssetGenerationState: tellWorld, worldAssetRules },
  })
  function addNode() {
    // The ref is read instead of the rendered document, so that a click before the next render
    // builds on the newest one.
    const { current } = documentRef
    // Counts the nodes that are there: beside a single lamp the first one added is "Note 2".
    const title = `Note ${current.windows.length + 1}`
    const windows = [...current.windows, createSampleWindow({ id: title })]
    canvas.saveDocument({ ...current, windows }, recordedCanvasHistoryCommit('node.add'))
  }
  async function report() {
    for (let count = 1; count <= 20; count++) {
      const { current } = documentRef
      const windows = current.windows.map((window) => ({ ...window, title: `Report ${count} arrived` }))
      canvas.saveDocument({ ...current, windows }, ignoredCanvasHistoryCommit('generation.progress'))
      // Ends the current task, so React gets the chance to draw between two reports. In one go
      // they would be drawn together anyway, and the test would prove nothing.
      await new Promise((resolve) => setTimeout(resolve))
    }
  }
  for (const { title } of document.windows) drawnTitles.add(title)
  // Recorded in the history, as the undo test has to bring the nodes back.
  const clear = () => canvas.saveDocument({ ...documentRef.current, windows: [] }, recordedCanvasHistoryCommit('node.delete'))
  if (canvas.status === 'failed') return <CanvasLoadFailure error={canvas.loadError} onRetry={canvas.retryLoad} />
  return (
    <>
      <h1>{document.title}</h1>
      {document.windows.map(({ id, title }) => (
        <p key={id}>{title}</p>
      ))}
      <button type="button" onClick={addNode}>
        Add
      </button>
      <button type="button" onClick={clear}>
        Clear
      </button>
      <button type="button" onClick={canvas.undo}>
        Undo
      </button>
      <button type="button" onClick={() => void report()}>
        Report
      </button>
    </>
  )
}

/**
 * The store has to be provided before rendering, because the component looks for it while it
 * renders. Tests render `page` again to change the name or the world; an undefined name takes the
 * canvas away but leaves the toasts. StrictMode also mounts effects twice in development, so
 * following the store has to survive a stop and a new start.
 */
function openCanvas(store: TestCanvasStore, projectId: string) {
  provideLocalStore(store)
  const page = (name: string | undefined, world?: WorldBundle) => (
    <StrictMode>
      <I18nProvider>
        <Toaster />
        {name !== undefined && <Canvas {...{ projectId, name, world }} />}
      </I18nProvider>
    </StrictMode>
  )
  return { page, screen: render(page('Rainy Night')) }
}

test('a project with a new name keeps its canvas as it is, and a canvas that is left its last edit', async () => {
  const store = new TestCanvasStore(createSampleDocument([createSampleWindow({ id: 'Lamp' })]))
  const { page, screen: rendering } = openCanvas(store, 'renamed')
  const screen = await rendering
  await expect.element(screen.getByText('Lamp')).toBeVisible()
  await screen.getByText('Add').click()
  // Follows the click without waiting for a save, so the new name meets an edit that may still be
  // unsaved.
  await screen.rerender(page('Stormy Night'))
  await screen.getByText('Add').click()
  await expect.element(screen.getByText('Note 2')).toBeVisible()
  await expect.element(screen.getByText('Note 3')).toBeVisible()
  await expect.element(screen.getByRole('heading')).toHaveTextContent('Stormy Night')

  // Takes the canvas away and opens it again at once. The last note has to be there even if its
  // save was still to come when the canvas was left.
  await screen.rerender(page(undefined))
  await screen.rerender(page('Stormy Night'))
  await expect.element(screen.getByText('Note 3')).toBeVisible()
  // Waits, since the save may come after the note is visible. The exact list also shows that no
  // node was lost, doubled or moved.
  await vi.waitFor(() => expect(store.document.windows.map(({ title }) => title)).toEqual(['Lamp', 'Note 2', 'Note 3']))
})

test('a world asset whose node comes back by undo is shown as it is by then', async () => {
  const worldWith = (name: string) => sampleWorld({ characters: [sampleCharacter({ name })] })
  const data = { worldId: 'world', entityType: 'character', entityId: 'ann', entityName: 'Ann' }
  const store = new TestCanvasStore(createSampleDocument([createSampleWindow({ id: 'Ann', type: 'world-asset', data })]))
  const { page, screen: rendering } = openCanvas(store, 'undone')
  const screen = await rendering
  await screen.rerender(page('Rainy Night', worldWith('Ann')))
  await expect.element(screen.getByText('Ann')).toBeVisible()
  await screen.getByText('Clear').click()
  // The name changes while no node shows it. The state that undo returns to still says "Ann", so
  // "Lin" appears only if the node is matched with the world again afterwards.
  await screen.rerender(page('Rainy Night', worldWith('Lin')))
  await screen.getByText('Undo').click()
  await expect.element(screen.getByText('Lin')).toBeVisible()
})

test('what generations report is drawn together, not one by one', async () => {
  const store = new TestCanvasStore(createSampleDocument([createSampleWindow({ id: 'Lamp' })]))
  const screen = await openCanvas(store, 'reporting').screen
  await expect.element(screen.getByText('Lamp')).toBeVisible()
  // Forgets what was drawn while loading, so that the count below is about the reports.
  drawnTitles.clear()
  await screen.getByText('Report').click()
  await expect.element(screen.getByText('Report 20 arrived')).toBeVisible()
  // Drawn one by one, the twenty reports would leave twenty titles. How many are drawn depends on
  // timing, hence a limit and not an exact number.
  expect(drawnTitles.size).toBeLessThan(15)
})

test('the user reads that changes are not saved, and that they are again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const store = new TestCanvasStore(empty)
  const screen = await openCanvas(store, 'failing').screen
  await expect.element(screen.getByRole('heading')).toHaveTextContent('Rainy Night')
  // Reads fail from here on too, so this has to wait until the canvas is open.
  store.fail = () => 'SQLITE_FULL: database or disk is full'
  await screen.getByText('Add').click()
  await expect.element(screen.getByText('Your latest changes are not saved yet')).toBeVisible()
  // No edit follows, so the message below can only come if saving is tried again by itself.
  store.fail = () => undefined
  await expect.element(screen.getByText('All changes are saved')).toBeVisible()
  expect(store.document.windows).toHaveLength(1)
})

test('a world hears of a run only once the canvas that has it is stored', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Only the node knows of this run at first; the world given later says nothing of it.
  const imageGeneration = { status: 'queued', prompt: '', generationRunId: 'run', queuedAt: '2026-01-01T10:00:00.000Z' }
  const data = { worldId: 'world', entityType: 'character', entityId: 'ann', entityName: 'Ann', imageGeneration }
  const store = new TestCanvasStore(createSampleDocument([createSampleWindow({ id: 'Ann', type: 'world-asset', data })]))
  const { page, screen: rendering } = openCanvas(store, 'running')
  const screen = await rendering
  await expect.element(screen.getByText('Ann')).toBeVisible()
  store.fail = () => 'SQLITE_BUSY: database is locked'
  await screen.getByText('Add').click()
  // The world arrives while the canvas can't be stored, which is when telling it of the run would
  // be too early.
  await screen.rerender(page('Rainy Night', sampleWorld({ characters: [sampleCharacter({ name: 'Ann' })] })))
  await expect.element(screen.getByText('Your latest changes are not saved yet')).toBeVisible()
  // Checked after the message about unsaved changes, so a save has already failed by now and the
  // check doesn't just come too soon.
  expect(tellWorld).not.toHaveBeenCalled()
  store.fail = () => undefined
  await screen.getByText('Add').click()
  // Polled, as the world is told some time after the click. The first call has to be about this
  // run already.
  await expect.poll(() => tellWorld.mock.calls[0]?.[0]).toMatchObject({ entityId: 'ann', state: { generationRunId: 'run' } })
  // "Ann", "Note 2" and "Note 3": the note whose save failed is stored along with the later one.
  expect(store.document.windows).toHaveLength(3)
})

test('a canvas that can’t be read says so and is read again on request', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const store = new TestCanvasStore(createSampleDocument([createSampleWindow({ id: 'Lamp' })]))
  // Set before the page opens, so that the very first read fails.
  store.fail = () => '[CANVAS_DOCUMENT_UNREADABLE] It can’t be read.'
  const screen = await openCanvas(store, 'unreadable').screen
  await expect.element(screen.getByRole('alert')).toHaveTextContent('Its file was left untouched.')
  store.fail = () => undefined
  await screen.getByRole('button', { name: 'Retry' }).click()
  // The node comes from the store, so the failed read has not led to an empty canvas being written
  // over it.
  await expect.element(screen.getByText('Lamp')).toBeVisible()
})
