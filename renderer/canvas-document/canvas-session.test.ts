/*
 * Runs canvas sessions against a test store on fake timers, so that saves, retries and news happen
 * when a test lets them. The first tests draw a random order of edits, saves, failures and
 * deliveries from a seed, and name it when they fail, so that the same order can be played again.
 * The later ones each follow one story: undo, the work of agents, failing saves, a folder without
 * write access, loading and closing. Most go through openCanvas, which joins a session to a view
 * of mocks; openPage adds a page that can fall silent. The session is usually loaded before the
 * store is made slow or failing.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { recordReplacedWork, replaceCanvasWork } from '#schema/canvas/replaced-work/index'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { CANVAS_CORRECTION, ignoredCanvasHistoryCommit, recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { type JsonRecord, toList } from '#schema/record-reading'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { asNode } from '#schema/canvas/node-data'
import { sampleCharacter, sampleWorld } from '#schema/canvas/world-assets/sample-world'
import { syncScriptAssetsOnCanvas } from '#interface-rules/script-assets/canvas-sync'
import { getProjectHistorySession } from '#interface-rules/canvas/project-history'
import { createSampleClip } from '#schema/canvas/composition/sample-clip'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { createSeededRandom, SampleEditor } from '#schema/canvas/sample-edits'
import { updateStoredProjectCanvasDocumentById } from '../library/projects/stored-canvas-documents'
import { CanvasSession, type CanvasView, openCanvasSession } from './canvas-session'
import { type CanvasStore, StoreCanvasAdapter } from './store-canvas-adapter'
import { copy, createTestView, TestCanvasStore } from './test-canvas'
import { prepareRendererForDesktopUpdate } from './update-preparation'

/** Each test has a project of its own: the page remembers the canvases that were left and what can be undone. */
let projectId = ''

// Without fake timers the pauses between saves would pass in real time. Failed saves write to the
// console, which many tests here provoke on purpose.
beforeEach(({ task }) => {
  projectId = task.id
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const user = { id: 'mei', name: 'Mei', color: 'blue' }
const adapterOf = (store: CanvasStore) =>
  new StoreCanvasAdapter(store, { projectId, mode: 'solo', currentUser: user, storageKey: 'canvas-of-project' })

/**
 * `changes` go into the attached copy, not into the returned `view`; the mocks are shared, so
 * calls can still be checked there. `shown` gives the document of the last show, or undefined
 * before the first.
 */
function openCanvas(store: TestCanvasStore, changes: Partial<CanvasView> = {}) {
  const view = createTestView()
  const session = openCanvasSession(projectId, adapterOf(store))
  const close = session.attach({ ...view, ...changes })
  return { session, view, close, shown: () => view.show.mock.lastCall?.[0].document }
}

/** From `vanish` on, the page sends nothing more and hears no answer. `forget` lets the session of the test end. */
function openPage(store: TestCanvasStore) {
  let isGone = false
  let forget: (error: Error) => void = () => {}
  // Stays pending until `forget` rejects it. The empty catch below keeps that rejection from being
  // reported as unhandled when no request is waiting.
  const silence = new Promise<never>((_, reject) => (forget = reject))
  silence.catch(() => {})
  // Looks at isGone twice: when the request is made, and again when its answer comes. A request
  // sent before the page vanished thus still reaches the store, but its answer is held back,
  // because a promise returned from finally delays the outcome.
  const ask =
    <Args extends unknown[], Answer>(request: (...args: Args) => Promise<Answer>) =>
    (...args: Args): Promise<Answer> =>
      isGone ? silence : request(...args).finally(() => (isGone ? silence : undefined))
  // The methods are handed over detached from the store, so they must work without `this`.
  // onDidChange stays unwrapped, as it is a subscription and not a question.
  const page: CanvasStore = {
    getCanvasDocumentSnapshot: ask(store.getCanvasDocumentSnapshot),
    getCanvasDocumentRevision: ask(store.getCanvasDocumentRevision),
    getCanvasNews: ask(store.getCanvasNews),
    saveCanvasChanges: ask(store.saveCanvasChanges),
    saveCanvasDocumentIfRevision: ask(store.saveCanvasDocumentIfRevision),
    mergeCanvasDocument: ask(store.mergeCanvasDocument),
    onDidChange: store.onDidChange,
  }
  return { page, vanish: () => (isGone = true), forget: () => forget(new Error(`Project ${projectId} was not found.`)) }
}

/**
 * Builds a new document at each call, so a test may change its own without touching another's.
 */
const start = () => createSampleDocument(['lamp', 'street'].map((id) => createSampleWindow({ id })))
const idsOf = (document: CanvasDocument | undefined) => document?.windows.map(({ id }) => id)
/**
 * Appends a node and answers whether the session took the edit. By default the edit is one that
 * can be undone.
 */
const add = (session: CanvasSession, id: string, commit = recordedCanvasHistoryCommit('node.add')) =>
  session.saveDocument({ ...session.document, windows: [...session.document.windows, createSampleWindow({ id })] }, commit)

test('two writers never lose what neither deleted, whatever the order of their saves and failures', async () => {
  for (let seed = 1; seed <= 100; seed += 1) {
    const random = createSeededRandom(seed)
    const store = new TestCanvasStore(start())
    // Both write to one store, each through an adapter of their own, as two pages would.
    const writers = ['anna', 'ben'].map((name, index) => {
      // Each has an undo history of their own.
      const session = new CanvasSession(`${projectId}-${name}-${seed}`, adapterOf(store))
      // Seed 1 gives the editors 2 and 3, seed 2 gives 4 and 5, so no two editors of this test
      // draw the same numbers.
      return { session, close: session.attach(createTestView()), editor: new SampleEditor(name, seed * 2 + index) }
    })
    // Both must know the same start before answers are delayed and saves begin to fail.
    await Promise.all(writers.map(({ session }) => session.load()))
    store.isSlow = true
    store.fail = () => (random() < 0.15 ? 'SQLITE_BUSY' : undefined)

    const made = listEntities(start())
    const deleted = new Set<string>()
    /** What an undo or redo brought back, while the other writer may be deleting it. */
    const returned = new Set<string>()
    // Of the steps, about half deliver something from the store, a fifth save, and the rest change
    // the document: 23 in 100 by an edit, 4 by an undo and 3 by a redo.
    for (let step = 0; step < 100; step += 1) {
      const { session, editor } = writers[Math.floor(random() * 2)]!
      const choice = random()
      if (choice < 0.5) await store.deliver(random)
      else if (choice < 0.7) session.flush().catch(() => {})
      else {
        const before = listEntities(session.document)
        // Made in any case, but dropped when the draw falls on undo or redo.
        const { document, commit } = editor.edit(session.document)
        if (choice < 0.93) session.saveDocument(document, commit)
        else if (choice < 0.97) session.undo()
        else session.redo()
        // Nothing is awaited between the two listings, so their difference is the work of this
        // writer's step and not news from the other.
        const after = listEntities(session.document)
        for (const entity of before) if (!after.has(entity)) deleted.add(entity)
        for (const entity of after) {
          // Something deleted earlier is there again, which only an undo or redo should do.
          // Whether it survives depends on the other writer, so it is left out of the comparison.
          if (!before.has(entity) && deleted.has(entity)) returned.add(entity)
          made.add(entity)
        }
      }
    }
    store.fail = () => undefined
    // After the failures both save in turns until nothing is left to deliver. One round may not
    // do, since a save can bring the other writer something new to take in.
    for (let round = 0; round < 4; round += 1) {
      for (const { session } of writers) session.flush().catch(() => {})
      while (await store.deliver(random));
    }
    // News that could not be read before.
    await vi.advanceTimersByTimeAsync(1500)
    while (await store.deliver(random));

    // A note falls with its node: 'lamp/note-1' counts as deleted when 'lamp' is.
    const isIn = (set: Set<string>, entity: string) => set.has(entity) || set.has(entity.split('/')[0]!)
    // What was made and not deleted must be stored. The comparison also works the other way: a
    // deleted node that comes back without an undo makes the lists differ.
    const expected = [...made].filter((entity) => !isIn(deleted, entity))
    const stored = [...listEntities(store.document)].filter((entity) => !isIn(returned, entity))
    expect(stored.sort(), `seed ${seed}`).toEqual(expected.sort())
    for (const { session, close } of writers) {
      // Beyond losing nothing, both pages must have ended at the very content of the store.
      expect(copy(session.document), `seed ${seed}`).toEqual(store.document)
      close()
    }
  }
})

// Two changes meet in one sentence: the agent turns the cat into a dog in the store, while the
// page turns Ann into Eve because the world's character has a new name. Whichever comes first,
// 'Ann hears a cat.' must end as 'Eve hears a dog.'
test('what an agent writes in a shot while the page follows a new name stays, under that name', async () => {
  for (let seed = 1; seed <= 200; seed += 1) {
    const random = createSeededRandom(seed)
    const characters = [createSampleAsset({ id: 'ann', name: 'Ann', promotedWorldId: 'world', promotedEntityId: 'ann' })]
    const shots = [createSampleShot({ index: 1, visualDescription: 'Ann hears a cat.' })]
    const node = createSampleWindow({ id: 'script', type: 'script', data: { script: createSampleScript(shots, { characters }) } })
    const store = new TestCanvasStore(createSampleDocument([node]))
    const { session, close } = openCanvas(store)
    await session.load()
    store.isSlow = true

    let world = sampleWorld({ characters: [sampleCharacter({ name: 'Ann' })] })
    const surroundings = { generations: new Map(), isPreparing: () => false, formatGroupTitle: String }
    // The sync answers the same document when there is nothing to follow, and then no edit is
    // made. Its changes are not steps that the user could undo.
    const follow = () => {
      const synced = syncScriptAssetsOnCanvas(session.document, { ...surroundings, world })
      if (synced !== session.document) session.saveDocument(synced, ignoredCanvasHistoryCommit('system.world-reference-sync'))
    }
    const readShot = (document: CanvasDocument) => asNode(document.windows[0], 'script')!.data.script!.shots[0]!.visualDescription
    // Starts from the stored text, as an agent does, and not from what the page shows. If the new
    // name is stored already, it stays in the sentence.
    const write = () => {
      const { script } = copy(asNode(store.document.windows[0], 'script')!.data)
      script!.shots[0]!.visualDescription = readShot(store.document).replace('a cat', 'a dog')
      store.write({ ...store.document, windows: [{ ...store.document.windows[0]!, data: { script } }, ...store.document.windows.slice(1)] })
    }
    const rename = () => (world = sampleWorld({ characters: [sampleCharacter({ name: 'Eve' })] }))
    // Two entries and a random comparison: either event may be the first to be popped.
    const events = [write, rename].sort(() => random() - 0.5)
    for (let step = 0; step < 40; step += 1) {
      const choice = random()
      if (choice < 0.1) events.pop()?.()
      else if (choice < 0.2) follow()
      else if (choice < 0.3) session.updateViewport({ x: step, y: 0, zoom: 1 })
      else if (choice < 0.5) session.flush().catch(() => {})
      else await store.deliver(random)
    }
    // Events that were not drawn in the 40 steps happen now, so every seed ends with both.
    for (const event of events) event()
    for (let round = 0; round < 4; round += 1) {
      follow()
      session.flush().catch(() => {})
      while (await store.deliver(random));
    }
    expect(readShot(store.document), `seed ${seed}`).toBe('Eve hears a dog.')
    close()
  }
})

// The session is closed without waiting for its saves, so the next one may open while they are
// still on their way.
test('leaving a canvas at any moment and opening it again shows the last edit', async () => {
  for (let seed = 1; seed <= 100; seed += 1) {
    const random = createSeededRandom(seed)
    const store = new TestCanvasStore(start())
    store.isSlow = true
    const deliverAll = async () => {
      while (await store.deliver(random));
    }
    const editor = new SampleEditor('anna', seed)
    let last = copy(store.document)
    for (let visit = 0; visit < 6; visit += 1) {
      const { session, close } = openCanvas(store)
      await deliverAll()
      expect(copy(session.document), `seed ${seed}, visit ${visit}`).toEqual(last)
      for (let step = 0; step < 6; step += 1) {
        // An edit is made in each step but given to the session in only half of them; the others
        // save or deliver.
        const { document, commit } = editor.edit(session.document)
        const choice = random()
        if (choice < 0.5) session.saveDocument(document, commit)
        else if (choice < 0.75) session.flush().catch(() => {})
        else await store.deliver(random)
      }
      // Taken before closing: this is what the user saw last, stored or not.
      last = copy(session.document)
      close()
      // The limit is drawn anew in each round, so the next visit begins after a varying number of
      // deliveries, perhaps in the middle of the last save.
      for (let count = 0; count < random() * 8; count += 1) await store.deliver(random)
    }
    await deliverAll()
    expect(store.document, `seed ${seed}`).toEqual(last)
  }
})

// Unlike a canvas that is left, a page that is gone can't try again: what it sends while it goes
// is its last word, and it learns nothing of the outcome.
test('a page that goes away at any moment leaves all its edits in the store, beside those of others', async () => {
  for (let seed = 1; seed <= 200; seed += 1) {
    const random = createSeededRandom(seed)
    const store = new TestCanvasStore(start())
    const { page, vanish, forget } = openPage(store)
    const session = new CanvasSession(projectId, adapterOf(page))
    const close = session.attach(createTestView())
    await session.load()
    store.isSlow = true
    store.fail = () => (random() < 0.05 ? 'SQLITE_BUSY' : undefined)
    const theirs: string[] = []
    for (let step = 0; step < 12; step += 1) {
      const choice = random()
      const { document } = session
      if (choice < 0.2) session.flush().catch(() => {})
      else if (choice < 0.5) await store.deliver(() => 0)
      else if (choice < 0.6) {
        theirs.push(`theirs-${step}`)
        store.write({ ...store.document, windows: [...store.document.windows, createSampleWindow({ id: `theirs-${step}` })] })
      } else if (choice < 0.7) {
        // Deletes the page's own additions and spares those of the others, so that all of `theirs`
        // must be found at the end.
        session.saveDocument({ ...document, windows: document.windows.filter(({ id }) => !id.startsWith('mine')) })
      } else if (choice < 0.8) add(session, `mine-${step}`)
      else session.saveDocument({ ...document, windows: document.windows.map((window) => ({ ...window, title: `Title ${step}` })) })
    }
    // The last save can't be repeated by a page that is gone, so it must not fail here.
    store.fail = () => undefined
    // The order matters: the session sends its edits while it handles the event, and what it asked
    // for after `vanish` would not reach the store.
    dispatchEvent(new Event('beforeunload'))
    vanish()
    while (await store.deliver(() => 0));

    // Compares titles as well as ids, as in 'mine-4: Title 7', so a lost rename shows up, too. The
    // nodes of others are left out, since a rename by the page may or may not have met them.
    const own = ({ windows }: CanvasDocument) => windows.flatMap(({ id, title }) => (id.startsWith('theirs') ? [] : `${id}: ${title}`))
    expect(own(store.document).sort(), `seed ${seed}`).toEqual(own(session.document).sort())
    expect(idsOf(store.document), `seed ${seed}`).toEqual(expect.arrayContaining(theirs))
    close()
    // Rejects the requests that still wait for an answer.
    forget()
  }
})

test('an edit is shown at once, stored a moment later, and can be undone', async () => {
  const store = new TestCanvasStore(start())
  const { session, shown } = openCanvas(store)
  await session.load()
  expect(add(session, 'rain')).toBe(true)
  expect(idsOf(shown())).toEqual(['lamp', 'street', 'rain'])
  // Shown already, but the pause before the save has not passed yet.
  expect(store.saves).toEqual([])
  await vi.advanceTimersByTimeAsync(300)
  expect(idsOf(store.document)).toEqual(['lamp', 'street', 'rain'])
  expect(session.getState().history).toMatchObject({ canUndo: true, undoCount: 1 })

  session.undo()
  expect(idsOf(shown())).toEqual(['lamp', 'street'])
  session.redo()
  session.undo()
  // There is nothing left to undo, so this must change nothing: one step can still be redone
  // afterwards.
  session.undo()
  session.updateViewport({ x: 40, y: 0, zoom: 2 })
  await vi.advanceTimersByTimeAsync(300)
  expect(idsOf(store.document)).toEqual(['lamp', 'street'])
  expect(session.getState().history).toMatchObject({ canUndo: false, redoCount: 1 })

  // Looking around is no change of the project, nor is what selecting a node does to it, and looking at the same place changes nothing.
  session.updateViewport({ x: 50, y: 0, zoom: 2 })
  add(session, 'corrected', CANVAS_CORRECTION)
  add(session, 'raised', ignoredCanvasHistoryCommit('selection.bring-to-front'))
  await vi.advanceTimersByTimeAsync(300)
  session.updateViewport({ x: 50, y: 0, zoom: 2 })
  await vi.advanceTimersByTimeAsync(300)
  // true stands for a save that changes the project's time. The first is the added node, the
  // second the undo together with the moved view, the third the view with the two edits that don't
  // count. Looking at the same place again adds no fourth.
  expect(store.saves).toEqual([true, true, false])
})

test('while edits follow each other, they are stored every second, and a view when it rests', async () => {
  const store = new TestCanvasStore(start())
  const { session } = openCanvas(store)
  await session.load()
  for (let edit = 0; edit < 25; edit += 1) {
    add(session, `note-${edit}`)
    await vi.advanceTimersByTimeAsync(100)
  }
  // 25 edits, 100 ms apart, last 2.5 seconds. If each edit put the save off again, there would be
  // none yet.
  expect(store.saves).toHaveLength(2)
  for (let step = 0; step < 25; step += 1) {
    session.updateViewport({ x: step, y: 0, zoom: 1 })
    await vi.advanceTimersByTimeAsync(100)
  }
  // The third save takes what the edits had left over. The moves of the view go on for another 2.5
  // seconds without a save of their own.
  expect(store.saves).toHaveLength(3)
  await vi.advanceTimersByTimeAsync(300)
  expect(store.document.viewport.x).toBe(24)
})

test('what others store appears beside the edits that are not stored yet, and never in their place', async () => {
  const store = new TestCanvasStore(start())
  const { session, shown } = openCanvas(store)
  await session.load()
  add(session, 'mine')
  // The agent starts from the stored document, which knows nothing of 'mine'. Storing it as a
  // whole must not be taken for a deletion of that node.
  const ofAgent = start()
  ofAgent.windows[0]!.title = 'Lamp of the agent'
  store.write({ ...ofAgent, windows: [...ofAgent.windows, createSampleWindow({ id: 'theirs' })] })
  await vi.advanceTimersByTimeAsync(300)
  // Sorted, as the test makes no demand on the order in which the two additions are merged.
  expect(idsOf(store.document)?.sort()).toEqual(['lamp', 'mine', 'street', 'theirs'])
  expect(copy(shown())).toEqual(store.document)
  // A node that nobody has touched is not drawn again.
  const street = session.document.windows.find(({ id }) => id === 'street')
  // By now 'mine' is stored, so a document without it does mean that somebody deleted it.
  store.write({ ...store.document, windows: store.document.windows.filter(({ id }) => id !== 'mine') })
  await vi.advanceTimersByTimeAsync(10)
  expect(idsOf(shown())).not.toContain('mine')
  // toContain compares by identity: the node must be the same object as before, not an equal copy.
  expect(shown()?.windows).toContain(street)
})

test('what is stored past the open canvas starts from what that knows, with what others have stored since', async () => {
  const store = new TestCanvasStore(start())
  const { session, shown } = openCanvas(store)
  await session.load()
  // The update finds its store at the window and not through a parameter. It is configurable so
  // that it can be removed after the test.
  Object.defineProperty(window, 'tovan', { value: { localStore: store }, configurable: true })
  onTestFinished(() => void Reflect.deleteProperty(window, 'tovan'))
  add(session, 'mine')
  await session.flush()
  // Watches from here on, after the session has loaded, so any reading of the whole document would
  // be the update's or come from the news.
  const readWhole = vi.spyOn(store, 'getCanvasDocumentSnapshot')
  const addNode = (id: string) => (document: JsonRecord) => ({
    ...document,
    windows: [...toList(document.windows), createSampleWindow({ id })],
  })
  // Nothing is awaited between these writes and the update, so the open canvas has had no time to
  // take them in.
  for (const id of ['theirs', 'too']) store.write(addNode(id)(store.document))
  await updateStoredProjectCanvasDocumentById(projectId, addNode('result'))
  expect(idsOf(store.document)).toEqual(['lamp', 'street', 'mine', 'theirs', 'too', 'result'])
  await vi.advanceTimersByTimeAsync(10)
  expect(copy(shown())).toEqual(store.document)
  expect(readWhole).not.toHaveBeenCalled()
})

const script = (visualDescription: string) => ({ script: createSampleScript([createSampleShot({ index: 1, visualDescription })]) })
const film = (clipId: string) => ({ clips: [createSampleClip(clipId, { trimStart: 2 })], clipOrderMode: 'manual' })
const stage = (name: string) => ({ objects: [{ id: name, kind: 'actor', name }], cameras: [] })
/**
 * One row for each type of node: the user's work and two later versions by an agent. The table
 * must stand above the test.each calls, which read it while the tests are being registered, and a
 * later test takes its fifth row by index.
 */
const AGENT_EDITS: [type: string, mine: object, theirs: object, theirsAgain: object][] = [
  ['composition', film('mine'), film('theirs'), film('theirs again')],
  ['director-stage', stage('mine'), stage('theirs'), { objects: [], cameras: [] }],
  ['script', script('Mine'), script('Theirs'), script('Theirs again')],
  ['text-editor', { text: 'Mine' }, { text: 'Theirs' }, { text: 'Theirs again' }],
  ['image-generation', { prompt: 'Mine' }, { prompt: 'Theirs' }, { prompt: 'Theirs again' }],
]

test.each(AGENT_EDITS)('what an agent does to a %s is one undo step of the user', async (type, mine, theirs, theirsAgain) => {
  const { edits, documentWith } = editAsAgent(type, mine, theirs, theirsAgain)
  const store = new TestCanvasStore(documentWith(mine))
  const { session } = openCanvas(store)
  const read = () => copy(session.document.windows[0]?.data)
  await session.load()
  // The changes come 10 ms apart, close enough to be joined into one step.
  for (const data of edits) {
    store.write(documentWith(data))
    await vi.advanceTimersByTimeAsync(10)
  }
  expect([read(), session.getState().history.undoCount]).toMatchObject([theirsAgain, 1])
  session.undo()
  // Compared exactly: the record of what was replaced must be gone with the agent's work. The
  // versions of the agent are matched loosely because they carry that record.
  expect(read()).toEqual(mine)
  session.redo()
  expect(read()).toMatchObject(theirsAgain)
})

test.each(AGENT_EDITS)('what an agent does to a %s after a while is a step of its own, also in its own work', async (type, ...versions) => {
  // Starts from an empty node, so all three versions are the agent's. The first is what the store
  // holds at the opening, and two changes follow, a minute apart.
  const { edits, documentWith } = editAsAgent(type, {}, ...versions)
  const store = new TestCanvasStore(documentWith(edits[0]!))
  const { session } = openCanvas(store)
  const read = () => copy(session.document.windows[0]?.data)
  await session.load()
  for (const data of edits.slice(1)) {
    store.write(documentWith(data))
    await vi.advanceTimersByTimeAsync(60_000)
  }
  const shown = [read()]
  // Two undos for two changes. Each older state goes to the front, so the list ends up in the
  // order in which the versions were made.
  for (const _ of edits.slice(1)) {
    session.undo()
    shown.unshift(read())
  }
  expect(shown).toMatchObject(versions)
  expect(session.getState().history.canUndo).toBe(false)
})

test('a canvas that a package has replaced while it was closed comes back whole with one undo', async () => {
  const replaced = documentOf({ text: 'Mine' }, createSampleWindow({ id: 'added' }))
  const store = new TestCanvasStore({ ...replaceCanvasWork(replaced, documentOf({ text: 'Theirs' }), 'package') })
  // Puts the replaced document where the session looks for it, as if the package had been read on
  // this page.
  getProjectHistorySession(projectId).replaced = { document: copy(replaced), by: 'package' }
  for (const isFirst of [true, false]) {
    const { session, view, close } = openCanvas(store)
    await session.load()
    // The user is told at the first opening and not at the second, while the undo step is there
    // both times.
    expect([session.getState().history.undoCount, view.onCanvasReplaced.mock.calls]).toEqual([1, isFirst ? [[]] : []])
    if (!isFirst) {
      session.undo()
      expect(session.document.windows).toMatchObject([{ data: { text: 'Mine' } }, { id: 'added' }])
    }
    await session.flush()
    close()
  }
})

test('what the user was typing when an agent replaced it comes back with one undo', async () => {
  const { edits, documentWith } = editAsAgent('text-editor', { text: 'Mine' }, { text: 'Theirs' })
  const store = new TestCanvasStore(documentWith({ text: 'Mine' }))
  const { session } = openCanvas(store)
  await session.load()
  // Not stored yet when the agent's text arrives, so the history is the one place that still has
  // it.
  session.saveDocument(documentWith({ text: 'Mine, and more' }), recordedCanvasHistoryCommit('node.data'))
  store.write(documentWith(edits[0]!))
  await vi.advanceTimersByTimeAsync(10)
  const texts = [session.document.windows[0]?.data.text]
  for (const _ of ['agent', 'user']) {
    session.undo()
    texts.push(session.document.windows[0]?.data.text)
  }
  // The first undo takes back the agent's text, the second the user's own typing.
  expect(texts).toEqual(['Theirs', 'Mine, and more', 'Mine'])
})

test('the user hears once in which nodes the workspace folder has replaced their work, and not of what another device did', async () => {
  const documentWith = (...data: JsonRecord[]) =>
    createSampleDocument(data.map((each, index) => createSampleWindow({ id: `${index}`, type: 'image-generation', data: each })))
  // The node's data with the new prompt and a record of the old one, marked with who replaced it.
  const replaceBy = (by: 'folder' | 'device') => ({
    prompt: 'Theirs',
    ...recordReplacedWork('image-generation', { prompt: 'Mine' }, { prompt: 'Theirs' }, by),
  })
  const store = new TestCanvasStore(documentWith({ prompt: 'Mine' }, { prompt: 'Mine' }))
  for (const isFirst of [true, false]) {
    // As after a restart of the program.
    getProjectHistorySession(projectId).recordedStates.clear()
    const { session, view, close } = openCanvas(store)
    await session.load()
    if (isFirst) store.write(documentWith(replaceBy('folder'), replaceBy('device')))
    await vi.advanceTimersByTimeAsync(10)
    // Node '0' was replaced through the folder and node '1' by a device, so a single call names
    // just the first. At the second opening the same replacements are in the store, but nothing is
    // told.
    expect(view.onReplaced.mock.calls).toEqual(isFirst ? [['folder', ['0']]] : [])
    await session.flush()
    close()
  }
})

test('where this device’s prompt stays and another’s has lost its place, the first undo shows that', async () => {
  const documentWith = (data: JsonRecord) => createSampleDocument([createSampleWindow({ id: 'node', type: 'image-generation', data })])
  const store = new TestCanvasStore(documentWith({ prompt: 'Mine' }))
  const { session } = openCanvas(store)
  await session.load()
  // Here the other device's prompt is the one that was replaced and 'Mine' the one that stays, so
  // the visible text does not change when this arrives.
  const replaced = recordReplacedWork('image-generation', { prompt: 'Theirs' }, { prompt: 'Mine' }, 'device')
  store.write(documentWith({ prompt: 'Mine', ...replaced }))
  await vi.advanceTimersByTimeAsync(10)
  const read = () => session.document.windows[0]?.data.prompt
  const shown = [read()]
  session.undo()
  shown.push(read())
  session.redo()
  // 'Theirs' was never on this screen before, and still the undo leads to it and the redo back.
  expect([...shown, read()]).toEqual(['Mine', 'Theirs', 'Mine'])
})

test('what an agent replaced while the project was closed can be undone when it is opened, and not for ever', async () => {
  const [type, mine, theirs, theirsAgain] = AGENT_EDITS[4]!
  const { edits, documentWith } = editAsAgent(type, mine, theirs, theirsAgain)
  const counts = []
  // Each state is opened twice, each time from a new store, as if the program had been restarted
  // in between.
  for (const data of [edits[0]!, edits[0]!, edits[1]!, edits[1]!]) {
    const { session, close } = openCanvas(new TestCanvasStore(documentWith(data)))
    await session.load()
    const { undoCount } = session.getState().history
    counts.push(undoCount)
    session.undo()
    // Where a step is offered, it leads past both changes of the agent to the user's work. Where
    // none is, undo must leave the node as it was.
    expect(session.document.windows[0]?.data).toMatchObject(undoCount > 0 ? mine : copy(data))
    await session.flush()
    close()
    // As a new start of the program does.
    getProjectHistorySession(projectId).manager.clear()
  }
  // A replacement is offered at the first opening and not at the second; the agent's next change
  // is offered once again.
  expect(counts).toEqual([1, 0, 1, 0])
})

test('what an agent replaced is kept until the project is opened after the user has gone on, and undo still leads back', async () => {
  const { edits, documentWith } = editAsAgent('text-editor', { text: 'Mine' }, { text: 'Theirs' })
  const store = new TestCanvasStore(documentWith({ text: 'Mine' }))
  const reopen = async () => {
    const { session, close } = openCanvas(store)
    await session.load()
    return { session, close, read: () => session.document.windows[0]!.data }
  }
  const first = await reopen()
  store.write(documentWith(edits[0]!))
  await vi.advanceTimersByTimeAsync(10)
  first.close()
  const second = await reopen()
  // Opening alone doesn't use up the record of the replaced work, as the user has not gone on yet.
  expect(second.read()).toHaveProperty('agentWork')
  // The record is carried along in the spread data, so it is not this edit that removes it.
  second.session.saveDocument(documentWith({ ...second.read(), text: 'Theirs, and mine' }), recordedCanvasHistoryCommit('node.data'))
  await second.session.flush()
  second.close()

  const { session, read } = await reopen()
  await session.flush()
  // This opening is the first after the user's edit, and now the record leaves the stored node.
  expect(copy(store.document?.windows[0]?.data)).toEqual({ text: 'Theirs, and mine' })
  const texts = ['agent', 'user'].map(() => {
    session.undo()
    return read().text
  })
  // The record is gone from the node, but the steps of the history still reach back to the text
  // before the agent.
  expect(texts).toEqual(['Theirs', 'Mine'])
})

test('what others store while a large canvas is being opened stays', async () => {
  // Every storyboard seems to take long, so that the page rests after each.
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => (now += 100))
  const episodes = ['one', 'two', 'three'].map((id) => createSampleWindow({ id, type: 'script', data: script('Rain.') }))
  const store = new TestCanvasStore(createSampleDocument(episodes))
  const { session } = openCanvas(store)
  const loading = session.load()
  // Lets the answer with the document arrive, while the storyboards in it are still being
  // prepared.
  await store.deliver(() => 0)
  expect(session.getState().status).toBe('loading')
  // Falls between the reading of the document and the end of loading. A session that went on from
  // its first answer alone could take 'theirs' for unknown or deleted.
  store.write(createSampleDocument([...episodes, createSampleWindow({ id: 'theirs' })]))
  await vi.advanceTimersByTimeAsync(1000)
  await loading
  add(session, 'mine')
  await session.flush()
  expect(idsOf(store.document)).toEqual(['one', 'two', 'three', 'theirs', 'mine'])
})

test('a failed save is told, tried again with growing pauses, and still knows what it goes back to', async () => {
  const store = new TestCanvasStore(start())
  const { session, view } = openCanvas(store)
  await session.load()
  store.fail = () => 'SQLITE_FULL'
  add(session, 'mine')
  await vi.advanceTimersByTimeAsync(300)
  expect(view.onSaveFailed).toHaveBeenCalledOnce()
  // The pauses double from one second: 1000 + 2000 + 4000 make 7000 ms, so three more tries follow
  // the first failure.
  await vi.advanceTimersByTimeAsync(7000)
  expect(view.onSaveFailed).toHaveBeenCalledTimes(4)
  // Somebody who asks for a save hears of the failure directly instead of waiting for the next
  // try.
  await expect(session.flush()).rejects.toThrow('SQLITE_FULL')

  // Stored by others while the user's edit still waits. The late save must add 'mine' to this and
  // not put the old document in its place.
  store.write({ ...start(), windows: [...start().windows, createSampleWindow({ id: 'theirs' })] })
  store.fail = () => undefined
  // The longest pause is a minute, so at least one more try falls into this time.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(view.onSaveRecovered).toHaveBeenCalledOnce()
  expect(idsOf(store.document)?.sort()).toEqual(['lamp', 'mine', 'street', 'theirs'])
  // The failed saves were the user's work, too.
  expect(store.saves.at(-1)).toBe(true)
})

test('while the folder takes no changes, the user’s are refused and all others wait, also for a canvas that was left', async () => {
  const store = new TestCanvasStore(start())
  let isWritable = true
  // Both read the variable at each call, so the test can take the right to write away and give it
  // back while the session is open.
  const folder = { canWrite: () => isWritable, requestWrite: () => isWritable }
  const { session, close } = openCanvas(store, folder)
  await session.load()
  add(session, 'first')
  await vi.advanceTimersByTimeAsync(300)

  isWritable = false
  // A step of the user is refused at once, as it could not be stored. The undo in the next line is
  // refused as well: 'first' is still there at the end.
  expect(add(session, 'refused')).toBe(false)
  session.undo()
  // The result of a generation is not the user's step. Refusing it would lose it, so it is taken
  // and waits.
  expect(add(session, 'result', ignoredCanvasHistoryCommit('generation.image-state'))).toBe(true)
  await expect(session.flush()).rejects.toThrow('WORKSPACE_WRITE_REQUIRED')
  close()
  await vi.advanceTimersByTimeAsync(5000)
  // Just the save from before; neither closing nor the time that passed has led to another.
  expect(store.saves).toHaveLength(1)

  const again = openCanvas(store, folder)
  // The waiting result is shown right after opening, though the store doesn't have it yet: the
  // page has kept the canvas that was left.
  expect(idsOf(again.shown())).toEqual(['lamp', 'street', 'first', 'result'])
  isWritable = true
  again.session.resume()
  await vi.advanceTimersByTimeAsync(300)
  expect(idsOf(store.document)).toEqual(['lamp', 'street', 'first', 'result'])
  expect(store.saves).toHaveLength(2)
})

test('a canvas that can’t be read can’t be edited until it was read', async () => {
  const store = new TestCanvasStore(start())
  store.fail = () => '[CANVAS_DOCUMENT_UNREADABLE] The stored canvas document can’t be read.'
  const { session, shown } = openCanvas(store)
  // A failed load doesn't reject; it is told through the state.
  await session.load()
  expect(session.getState()).toMatchObject({
    status: 'failed',
    loadError: { message: expect.stringContaining('CANVAS_DOCUMENT_UNREADABLE') },
  })
  // An edit of the empty canvas could later replace the work that merely couldn't be read.
  expect(add(session, 'mine')).toBe(false)
  store.fail = () => undefined
  await session.load()
  expect(session.getState()).toMatchObject({ status: 'ready', loadError: undefined })
  expect(idsOf(shown())).toEqual(['lamp', 'street'])

  // The store answers this time, but with something that isn't a canvas document, and that must
  // fail in the same way.
  store.write({ newFormat: true })
  const foreign = openCanvas(store)
  await foreign.session.load()
  expect(foreign.session.getState().status).toBe('failed')
})

test('edits from before the canvas was loaded are carried over to it', async () => {
  const store = new TestCanvasStore(start())
  const { session } = openCanvas(store)
  add(session, 'early')
  await session.load()
  expect(session.document).toMatchObject({ id: 'canvas', title: 'Rainy Night' })
  // Id and title come from the stored canvas, and the early node goes before the stored ones.
  expect(idsOf(session.document)).toEqual(['early', 'lamp', 'street'])
  await vi.advanceTimersByTimeAsync(300)
  expect(idsOf(store.document)).toEqual(['early', 'lamp', 'street'])
})

test('a canvas from the browser’s storage joins the one that an agent has begun in the store', async () => {
  const store = new TestCanvasStore()
  // The key is the storageKey that adapterOf passes on.
  localStorage.setItem('canvas-of-project', JSON.stringify(start()))
  onTestFinished(() => localStorage.removeItem('canvas-of-project'))
  const { session } = openCanvas(store)
  await session.load()
  expect(idsOf(session.document)).toEqual(['lamp', 'street'])
  // Reading the old canvas stores nothing yet; it takes an edit to bring it into the store.
  expect(store.stored).toBeNull()

  store.write(createSampleDocument([createSampleWindow({ id: 'theirs' })]))
  add(session, 'mine')
  await session.flush()
  // The agent's document is the first in the store and knows none of the browser's nodes. The save
  // must join the two, with neither taken for the newer version of the other.
  expect(idsOf(store.document)?.sort()).toEqual(['lamp', 'mine', 'street', 'theirs'])
})

test('the program ends after the last save of every canvas, and hears when one has failed', async () => {
  const store = new TestCanvasStore(start())
  const { session } = openCanvas(store)
  await session.load()
  add(session, 'last')
  await prepareRendererForDesktopUpdate()
  expect(idsOf(store.document)).toContain('last')

  store.fail = () => 'SQLITE_FULL'
  add(session, 'lost')
  // The expectation is attached before time moves on. Otherwise the promise would reject with
  // nobody listening while the timers run.
  const failed = expect(prepareRendererForDesktopUpdate()).rejects.toThrow('SQLITE_FULL')
  await vi.advanceTimersByTimeAsync(2000)
  await failed
  // Another program had the store for a moment.
  const saved = prepareRendererForDesktopUpdate()
  // The store still fails at first. The preparation must try again by itself, as the store
  // recovers before the next 400 ms have passed.
  await vi.advanceTimersByTimeAsync(200)
  store.fail = () => undefined
  await vi.advanceTimersByTimeAsync(400)
  await saved
  expect(idsOf(store.document)).toContain('lost')
  add(session, 'refused')
  // Such edits can't be kept; the program must end all the same.
  store.fail = () => 'WORKSPACE_WRITE_REQUIRED'
  // Must resolve in spite of the refusal, unlike with SQLITE_FULL above.
  await prepareRendererForDesktopUpdate()
})

test('a window with edits that can’t be saved stays open once', async () => {
  const store = new TestCanvasStore(start())
  const { session, view } = openCanvas(store)
  // dispatchEvent answers false when a listener has prevented the default, which works for a
  // cancelable event only. So false means that the window stays open.
  const close = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
  await session.load()
  // Canvases that other tests have left unsaved object once, too.
  close()
  expect(close()).toBe(true)
  store.fail = () => 'SQLITE_FULL'
  add(session, 'mine')
  await vi.advanceTimersByTimeAsync(300)
  // The first attempt is held back and the second goes through, so the user can still leave
  // without the edits.
  expect([close(), close()]).toEqual([false, true])
  expect(view.onClosingUnsaved).toHaveBeenCalledOnce()
  store.fail = () => undefined
  await session.flush()
  // With the edits stored there is nothing left to object to.
  expect(close()).toBe(true)
})

/**
 * Used by tests further up. That works because their bodies run after the whole module has been
 * evaluated.
 */
const documentOf = (data: JsonRecord, ...others: CanvasDocument['windows']) =>
  createSampleDocument([createSampleWindow({ id: 'story', type: 'text-editor', data }), ...others])

/** A node of that type as an agent leaves it after its first and its second change. */
function editAsAgent(type: string, mine: object, ...changes: object[]) {
  let data: JsonRecord = { ...mine }
  // Each change builds on the result of the one before. The old `data` is still in place while
  // recordReplacedWork reads it, so for 'Mine' and 'Theirs' the first edit holds the new text with
  // a record of 'Mine'.
  const edits = changes.map((change) => (data = { ...data, ...change, ...recordReplacedWork(type, data, { ...change }) }))
  // The node has the same id each time, so that one document after another counts as a change of
  // that node.
  return { edits, documentWith: (shown: object) => createSampleDocument([createSampleWindow({ id: 'node', type, data: { ...shown } })]) }
}

/** Nodes, connections and groups, and inside the nodes the notes that every change of their data leaves. */
function listEntities({ windows, connections, groups }: CanvasDocument): Set<string> {
  // A note is listed as 'lamp/note-3', below the id of its node, which the test with two writers
  // splits off at the slash again.
  const notes = windows.flatMap(({ id, data }) => Object.keys(data).flatMap((key) => (key.startsWith('note-') ? `${id}/${key}` : [])))
  return new Set([...[...windows, ...connections, ...groups].map(({ id }) => id), ...notes])
}
