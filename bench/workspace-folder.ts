// What the workspace folder adds to a save and to a start. Run with `npm run bench workspace-folder`.
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { readdir, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { createEmptyDocument } from '#schema/canvas/canvas-document'
import { findCanvasChanges } from '#schema/canvas/canvas-changes'
import { LocalStore } from '../main/store'
import { uniteCanvases, uniteWorlds } from '../main/sync'
import { LocalWorkspaceService } from '../main/workspace-folder'
import { againstAim } from './figures/against-aim'

/**
 * Times canvas edits and service starts that go through a folder service, each against a plainer
 * baseline, and prints medians and ratios. Two stores live in one temporary folder: `store` is the
 * one behind the service, `plainStore` serves the baseline edit. Edits are measured first, because
 * the start measurement adds 95 projects to `store`. It also replaces the shared `service` in
 * every round, so the last `stop` acts on the newest one.
 */
const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
const rootPath = join(folder, 'work')
mkdirSync(rootPath)
const store = new LocalStore({ userDataFolder: join(folder, 'data') })
const plainStore = new LocalStore({ userDataFolder: join(folder, 'plain') })
const nothing = async () => {}
const createService = () =>
  new LocalWorkspaceService({
    store,
    forbiddenFolders: [],
    platform: { trashItem: nothing, showItemInFolder: nothing, openPath: nothing },
    probeMedia: async () => null,
    uniteCanvases,
    uniteWorlds,
  })

let service = createService()
await service.start()
await service.selectRoot(rootPath)
await measureEdit()
await measureStart()
await service.stop()
// The stores are closed before the folder goes, since Windows refuses to delete open files.
for (const opened of [store, plainStore]) opened.close()
rmSync(folder, { recursive: true })

async function measureEdit() {
  const editPlainly = await openCanvas(plainStore, async (projectId, document, revision) => {
    const result = plainStore.canvas.saveCanvasDocumentIfRevision(projectId, document, revision)
    await writeFile(join(folder, 'canvas.json'), JSON.stringify(document, null, 2))
    return result
  })
  // `service` is looked up at each save, not captured here.
  const editInFolder = await openCanvas(store, (...save) => service.saveCanvasDocumentIfRevision(...save))
  for (const [name, change] of [
    ['Moving a node', (round: number) => ({ x: round + 1 })],
    ['Typing in a node', (round: number) => ({ data: { text: `Rain ${round}` } })],
  ] as const) {
    // Both sides get the same round number and so the same change. Round 0 moves the node to x =
    // 1, because it starts at 0 and an equal value would be no change.
    const [plainMs, folderMs] = await compare(
      41,
      (round) => timeMs(() => editPlainly(change(round))),
      (round) => timeMs(() => editInFolder(change(round))),
    )
    console.log(
      `${name} of 500: ${folderMs.toFixed(1)} ms, ${againstAim(folderMs / plainMs, 1.5)} times the store's save and one writeFile`,
    )
  }
  // Gives the timed flush a fresh edit: y goes from 0 to 1.
  await editInFolder({ y: 1 })
  console.log(`The scan after a pause in the edits: ${(await timeMs(() => service.flushPendingChanges())).toFixed(0)} ms`)
}

async function measureStart() {
  // 95 × 98 = 9,310 nodes on top of the 500 from the edits. They are saved straight to the store,
  // past the service, and the rescan follows before any timing.
  for (let index = 0; index < 95; index++) {
    store.canvas.saveCanvasDocument(store.projects.createProject(`Film ${index}`).id, createDocument(98))
  }
  await service.rescan()
  const start = async () => {
    // Stopping the previous service stays outside the timed part.
    await service.stop()
    service = createService()
    return timeMs(async () => {
      const endInitialization = service.beginAccountInitialization({ background: true })
      await service.start({ deferRememberedValidation: true })
      await service.waitForCurrentScan()
      endInitialization()
      // Without this check, a start that ended read-only would count as a fast one.
      if (!service.getState().writable) throw new Error('The folder takes no changes.')
    })
  }
  const [walkMs, startMs] = await compare(7, () => timeMs(() => walk(rootPath)), start)
  console.log(
    `Writable with ${await walk(rootPath)} files: ${startMs.toFixed(0)} ms, ${againstAim(startMs / walkMs, 2)} times a walk with stat`,
  )
}

/** Answers a way to change the first node, as the interface does it. */
async function openCanvas({ projects, canvas }: LocalStore, save: Parameters<LocalStore['canvas']['saveCanvasChanges']>[4]) {
  const { id } = projects.createProject('Large')
  let document = createDocument(500)
  await save(id, document, 0)
  return async (change: object) => {
    // Only the first node becomes a new object; the other 499 keep their identity. `document`
    // moves on with each edit, so the next difference is taken from the last state, and the
    // revision is read anew for each save.
    const before = document
    document = { ...before, windows: before.windows.map((node, index) => (index === 0 ? { ...node, ...change } : node)) }
    await canvas.saveCanvasChanges(id, findCanvasChanges(before, document), canvas.getCanvasDocumentRevision(id), undefined, save)
  }
}

/** Every node has a file. */
function createDocument(count: number): CanvasDocument {
  // Node 0 carries 15 characters × 60 = 900 characters of text. Steps of 400 with a width of 320
  // leave gaps of 80.
  const windows = Array.from({ length: count }, (_, index) => ({
    id: `node ${index}`,
    type: 'text-editor' as const,
    title: `Shot ${index}`,
    x: index * 400,
    y: 0,
    width: 320,
    height: 320,
    zIndex: index,
    updatedAt: '2026-01-01T00:00:00.000Z',
    data: { text: `${index} 雨夜，港口的灯一盏盏熄灭。`.repeat(60) },
  }))
  return { ...createEmptyDocument('solo'), windows }
}

/** Answers the number of files. */
async function walk(path: string): Promise<number> {
  const entries = await readdir(path, { withFileTypes: true })
  // Siblings are visited concurrently. A directory adds only what it contains, so an empty one
  // gives 0.
  const counts = await Promise.all(
    entries.map((entry) => (entry.isDirectory() ? walk(join(path, entry.name)) : stat(join(path, entry.name)).then(() => 1))),
  )
  return counts.reduce((sum, count) => sum + count, 0)
}

async function timeMs(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** The medians of two measures that take turns. */
async function compare(
  rounds: number,
  one: (round: number) => Promise<number>,
  other: (round: number) => Promise<number>,
): Promise<[number, number]> {
  const times: [number[], number[]] = [[], []]
  for (let round = 0; round < rounds; round++) {
    // Each measure is awaited before the other begins, so they never overlap, and a slow spell of
    // the computer tends to hit both.
    times[0].push(await one(round))
    times[1].push(await other(round))
  }
  // `rounds` should be odd: 41 gives index 20, the middle of 41 sorted times. The comparator is
  // needed because a bare sort compares numbers as text.
  const median = (list: number[]) => list.sort((left, right) => left - right)[rounds >> 1]!
  return [median(times[0]), median(times[1])]
}
