/*
 * Runs the canvas document's editor in a real page of the studio and checks that no edit is lost
 * when the page or the program goes away while another writer saves the same canvas. The editor is
 * bundled on the spot, put into the page as a script and driven through `window.editor`. The other
 * writer goes past it, straight to the local store, with a save that depends on the revision it
 * has read. After the end or the reload the editor is opened afresh, and its list must hold the
 * entries of both.
 */
import type { Page } from 'playwright'
import { expect, test, vi } from 'vitest'
import { build } from 'vite'
import { type Studio, startStudio } from './studio'

/** What `renderer/canvas-document/test-editor.ts` offers. */
interface TestEditor {
  add(id: string): void
  list(): string[]
  flush(): Promise<void>
}

declare global {
  interface Window {
    /**
     * The bundle brings `testEditor`, and `openCanvas` sets `editor`. Both vanish when a page is
     * loaded anew, so `openCanvas` has to run again after that.
     */
    testEditor: { openTestEditor(projectId: string): Promise<TestEditor> }
    editor: TestEditor
  }
}

async function buildEditor(): Promise<string> {
  const lib = { entry: 'renderer/canvas-document/test-editor.ts', formats: ['iife' as const], name: 'testEditor' }
  // A library's build leaves this to whoever uses it.
  const define = { 'process.env.NODE_ENV': '"production"' }
  // Vite gives one result or an array of them; `flat` makes both cases an array.
  const [bundle] = [await build({ configFile: false, logLevel: 'warn', define, build: { write: false, lib } })].flat()
  if (!bundle || !('output' in bundle)) throw new Error('The editor for the test could not be built.')
  return bundle.output[0].code
}

async function openCanvas(page: Page, code: string, projectId: string) {
  // The assignment puts the bundle's variable on the global object, where the separate `evaluate`
  // below can find it.
  await page.evaluate(`${code};globalThis.testEditor = testEditor`)
  await page.evaluate(async (id) => {
    window.editor = await window.testEditor.openTestEditor(id)
  }, projectId)
}

const list = (page: Page) => page.evaluate(() => window.editor.list())

const ends: { name: string; end: (studio: Studio) => Promise<unknown> }[] = [
  {
    name: 'closing the window',
    // With `runBeforeUnload` the call to `close` doesn't wait for the page to be gone, so `endOf`
    // does the waiting.
    end: (studio) => Promise.all([studio.page.close({ runBeforeUnload: true }), endOf(studio)]),
  },
  {
    name: 'a crash after the save',
    async end(studio) {
      await studio.page.evaluate(() => window.editor.flush())
      studio.process.kill('SIGKILL')
      await endOf(studio)
    },
  },
]

test.each(ends)('an open canvas has its last edit, and that of another writer, after $name', async ({ end }) => {
  const code = await buildEditor()
  const first = await startStudio()
  const { page } = first
  const projectId = await page.evaluate(async () => (await window.tovan!.localStore.createProject('Rainy Night')).id)
  await openCanvas(page, code, projectId)

  await page.evaluate(async (id) => {
    const { getCanvasDocumentSnapshot, saveCanvasDocumentIfRevision } = window.tovan!.localStore
    window.editor.add('first')
    await window.editor.flush()
    const { document, revision } = (await getCanvasDocumentSnapshot(id))!
    const windows = [...(document.windows as object[]), { id: 'theirs' }]
    // Both are on their way at once.
    const theirs = saveCanvasDocumentIfRevision(id, { ...document, windows }, revision)
    window.editor.add('mine')
    await theirs
  }, projectId)
  // `theirs` shows up here once the editor has taken in the other writer's save. Waiting for it
  // leaves `last` as the one edit still at stake when the program ends.
  await vi.waitFor(async () => expect((await list(page)).sort()).toEqual(['first', 'mine', 'theirs']))
  await page.evaluate(() => window.editor.add('last'))
  await end(first)

  const second = await startStudio({ userDataFolder: first.userDataFolder })
  await openCanvas(second.page, code, projectId)
  expect((await list(second.page)).sort()).toEqual(['first', 'last', 'mine', 'theirs'])
})

test('a page that is loaded anew has its last edit stored beside that of another writer', async () => {
  const code = await buildEditor()
  const { page } = await startStudio()
  const projectId = await page.evaluate(async () => {
    const { createProject, saveCanvasDocument } = window.tovan!.localStore
    const { id } = await createProject('Rainy Night')
    // A whole canvas of that size doesn't get out of a page that is going away.
    await saveCanvasDocument(id, { windows: [{ id: 'first', data: { text: 'Rain. '.repeat(500_000) } }] })
    return id
  })
  await openCanvas(page, code, projectId)
  // Listening starts before the reload is set off, or the event could pass unseen.
  const loaded = page.waitForEvent('load')
  await page.evaluate(async (id) => {
    const { getCanvasDocumentSnapshot, saveCanvasDocumentIfRevision } = window.tovan!.localStore
    const { document, revision } = (await getCanvasDocumentSnapshot(id))!
    await saveCanvasDocumentIfRevision(id, { ...document, windows: [...(document.windows as object[]), { id: 'theirs' }] }, revision)
    window.editor.add('last')
    // The timer lets this `evaluate` return first; a reload within the call could tear down the
    // page under it. Nothing flushes `last` before that.
    setTimeout(() => location.reload())
  }, projectId)
  await loaded
  await openCanvas(page, code, projectId)
  expect((await list(page)).sort()).toEqual(['first', 'last', 'theirs'])
})

/**
 * Resolves on the next `close` of the process. One that has already happened would leave it
 * pending for good, so call it before the program can end, or in the same tick as the kill.
 */
function endOf({ process }: Studio): Promise<unknown> {
  return new Promise((resolve) => process.on('close', resolve))
}
