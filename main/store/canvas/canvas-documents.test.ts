import { expect, test, vi } from 'vitest'
import { type CanvasChanges, findCanvasChanges } from '#schema/canvas/canvas-changes'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { LocalStore } from '../local-store'
import { addTestBlob, openTestStore, recordChanges } from '../test-store'

test('of two saves over the same revision the first one stays, and the second gets it back', () => {
  const store = openTestStore({ userId: 'mei' })
  const { id, workspaceId } = store.projects.createProject('Dawn')
  const first = store.canvas.saveCanvasDocumentIfRevision(id, { text: 'first' }, 0)
  expect(first).toEqual({ saved: true, snapshot: { document: { text: 'first' }, revision: 1 } })
  const changes = recordChanges(store)
  const [queued] = store.repositories.syncOperations.listPending(workspaceId)
  for (const revision of [0, 2]) {
    expect(store.canvas.saveCanvasDocumentIfRevision(id, { text: 'second' }, revision)).toEqual({ ...first, saved: false })
  }
  expect(changes).toEqual([])
  expect(store.repositories.syncOperations.listPending(workspaceId)).toEqual([queued])
})

test('changes are saved over the revision that they were made to, and over no other', async () => {
  const store = openTestStore()
  const { id } = store.projects.createProject('Dawn')
  const canvas = (...ids: string[]) => createSampleDocument(ids.map((window) => createSampleWindow({ id: window })))
  const save = (changes: CanvasChanges, revision: number) =>
    store.canvas.saveCanvasChanges(id, changes, revision, undefined, (...whole) => store.canvas.saveCanvasDocumentIfRevision(...whole))
  store.canvas.saveCanvasDocument(id, canvas('lamp'))
  const first = findCanvasChanges(canvas('lamp'), canvas('lamp', 'street'))
  expect(await save(first, 1)).toEqual({ saved: true, snapshot: null })
  expect(await save(findCanvasChanges(canvas('lamp', 'street'), canvas('street')), 2)).toMatchObject({ saved: true })
  expect(store.canvas.getCanvasDocumentSnapshot(id)).toEqual({ document: canvas('street'), revision: 3 })

  store.canvas.saveCanvasDocument(id, canvas('theirs'))
  expect(await save(first, 3)).toEqual({ saved: false, snapshot: { document: canvas('theirs'), revision: 4 } })
  // A canvas that was deleted and made anew counts from 1 again.
  await save(findCanvasChanges(canvas('theirs'), canvas('theirs', 'street')), 4)
  store.repositories.canvasDocuments.delete(id)
  for (let revision = 1; revision <= 5; revision += 1) store.canvas.saveCanvasDocument(id, canvas('anew'))
  await save(findCanvasChanges(canvas('anew'), canvas('anew', 'mine')), 5)
  expect(store.canvas.getCanvasDocument(id)).toEqual(canvas('anew', 'mine'))
})

test('edits of a large canvas by several writers follow each other, also after one was undone with the write that it was part of', async () => {
  const store = openTestStore()
  const { id } = store.projects.createProject('Dawn')
  const novel = createSampleWindow({ id: 'novel', data: { text: 'Rain over the harbour. '.repeat(50_000) } })
  const canvas = (...ids: string[]) => createSampleDocument([novel, ...ids.map((window) => createSampleWindow({ id: window }))])
  store.canvas.saveCanvasDocument(id, canvas())
  const broken = () =>
    store.write(() => {
      store.canvas.saveCanvasDocument(id, canvas('broken'))
      throw new Error('The drive is full.')
    })
  expect(broken).toThrow('The drive is full.')
  store.canvas.saveCanvasDocument(id, canvas('agent'))
  const byPage = findCanvasChanges(canvas('agent'), canvas('agent', 'page'))
  await store.canvas.saveCanvasChanges(id, byPage, 2, {}, (...whole) => store.canvas.saveCanvasDocumentIfRevision(...whole))
  const merged = store.canvas.mergeCanvasDocument(id, canvas('agent', 'leaving'), canvas('agent'))
  expect(merged).toEqual({ document: canvas('agent', 'page', 'leaving'), revision: 4 })
  expect(store.canvas.peekCanvasDocument(id)).toEqual(merged.document)
  expect(new LocalStore(store).canvas.getCanvasDocumentSnapshot(id)).toEqual(merged)
})

test('a canvas that is saved while it is read ahead isn’t taken for the one before', async () => {
  const store = openTestStore()
  const { id } = store.projects.createProject('Dawn')
  store.canvas.saveCanvasDocument(id, { text: 'first' })
  const reading = store.canvas.readAhead(id)
  store.canvas.saveCanvasDocument(id, { text: 'second' })
  await reading
  expect(store.canvas.peekCanvasDocumentSnapshot(id)).toEqual({ document: { text: 'second' }, revision: 2 })
})

test('the canvas that is being edited isn’t read again after a look at other projects', async () => {
  const store = openTestStore()
  const [open, ...others] = ['Dawn', 'Noon', 'Dusk'].map((name) => store.projects.createProject(name).id)
  const canvas = (text: string) =>
    createSampleDocument(Array.from({ length: 9 }, (_, at) => createSampleWindow({ id: `node-${at}`, data: at === 0 ? { text } : {} })))
  for (const id of [open!, ...others]) store.canvas.saveCanvasDocument(id, canvas('one'))
  for (const text of ['two', 'three']) store.canvas.saveCanvasDocument(open!, canvas(text))
  const read = vi.spyOn(store.repositories.canvasDocuments, 'get')
  for (const id of others) {
    await store.canvas.readAhead(id)
    store.canvas.peekCanvasDocument(id)
  }
  // The last is too different for only its changes to be written.
  for (const text of ['four', 'Rain. '.repeat(5000)]) {
    store.canvas.saveCanvasDocument(open!, canvas(text))
    expect(store.canvas.peekCanvasDocument(open!)).toEqual(canvas(text))
    expect(read.mock.calls).toEqual([])
    expect(store.canvas.getCanvasDocument(open!)).toEqual(canvas(text))
  }
})

test('a page’s last save keeps what others have stored since, and starts a canvas that nobody has stored', () => {
  const store = openTestStore()
  const { id } = store.projects.createProject('Dawn')
  const canvas = (...ids: string[]) => createSampleDocument(ids.map((window) => createSampleWindow({ id: window })))
  expect(store.canvas.mergeCanvasDocument(id, canvas('lamp', 'street'), null)).toMatchObject({ revision: 1 })
  store.canvas.saveCanvasDocument(id, canvas('lamp', 'street', 'theirs'))
  const { document, revision } = store.canvas.mergeCanvasDocument(id, canvas('lamp', 'mine'), canvas('lamp', 'street'))
  expect(revision).toBe(3)
  expect(document).toEqual(canvas('lamp', 'theirs', 'mine'))
  expect(store.canvas.getCanvasDocument(id)).toEqual(document)

  store.canvas.saveCanvasDocument(id, { newFormat: true })
  expect(() => store.canvas.mergeCanvasDocument(id, canvas('mine'), null)).toThrow('[CANVAS_DOCUMENT_UNREADABLE]')
})

test('a project begins in the format of the older one that was changed last, in its own world first, whatever the sample, a damaged one and newer ones have', () => {
  const store = openTestStore()
  const ids = ['upright', 'square', 'sample', 'damaged', 'now', 'newer'].map((name) => store.projects.createProject(name).id)
  const [upright, square, sample, damaged, now, newer] = ids as [string, string, string, string, string, string]
  const setTime = (column: string, id: string, day: number) =>
    store.db.prepare(`UPDATE projects SET ${column}_at = ? WHERE id = ?`).run(`2026-01-${10 + day}`, id)
  for (const [at, id] of ids.entries()) setTime('created', id, at)
  let day = 0
  const save = (id: string, aspectRatioId: string, data = {}) => {
    const board = { id: 'board', type: 'script', data: { script: createSampleScript([createSampleShot({ index: 1 })]), aspectRatioId } }
    store.canvas.saveCanvasDocument(id, createSampleDocument([createSampleWindow(board), createSampleWindow({ id: 'guide', data })]))
    setTime('updated', id, (day += 1))
  }
  const readFormat = () => store.canvas.getFormerFormat(now)
  save(newer, '4:3')
  save(sample, '21:9', { starterRole: 'practice' })
  expect(readFormat()).toBeNull()
  save(upright, '9:16')
  save(square, '1:1')
  save(damaged, '3:4')
  store.db.prepare(`UPDATE canvas_documents SET document_json = '{' WHERE project_id = ?`).run(damaged)
  const reopened = new LocalStore(store)
  expect(reopened.canvas.getFormerFormat(now)).toBe('1:1')
  save(upright, '16:9')
  expect(readFormat()).toBe('16:9')

  const joinWorld = (name: string, ...members: string[]) => {
    const { id } = store.worlds.createWorld({ name })
    for (const member of members) store.projects.setProjectActiveWorldId(member, id)
  }
  joinWorld('Bathhouse', square, newer, now)
  joinWorld('Lighthouse', upright)
  save(square, '1:1')
  save(newer, '4:3')
  save(upright, '9:16')
  expect(readFormat()).toBe('1:1')
  joinWorld('Not filmed yet', now)
  expect(readFormat()).toBe('9:16')
})

const saves = [
  { name: 'a change of content', document: { windows: [1], viewport: 1 }, modifies: true },
  { name: 'a look elsewhere', document: { viewport: 2, mode: 'x', updatedAt: 'now', windows: [] }, modifies: false },
  { name: 'a change that is not the user’s', document: { windows: [1] }, options: { updateProjectModifiedAt: false }, modifies: false },
  { name: 'work that ends while the user is elsewhere', document: { windows: [1] }, options: { inBackground: true }, modifies: false },
]
test.each(saves)('$name moves the project up in the list: $modifies', ({ document, options, modifies }) => {
  const store = openTestStore()
  const { id } = store.projects.createProject('Dawn')
  store.canvas.saveCanvasDocument(id, { windows: [], viewport: 1 })
  store.db.prepare(`UPDATE projects SET updated_at = 'before'`).run()
  const changes = recordChanges(store)
  store.canvas.saveCanvasDocument(id, document, options)
  expect(store.requireProject(id).updatedAt !== 'before').toBe(modifies)
  expect(changes.map(({ scope }) => scope)).toEqual(modifies ? ['canvas', 'projects'] : ['canvas'])
  expect(store.canvas.getCanvasDocumentSnapshot(id)).toEqual({ document, revision: 2 })
})

test('never writes over a document that it can’t read', () => {
  const store = openTestStore()
  const { id } = store.projects.createProject('Dawn')
  store.canvas.saveCanvasDocument(id, { windows: [] })
  store.db.prepare(`UPDATE canvas_documents SET document_json = '{"windows": [1, 2'`).run()
  const { canvas } = new LocalStore(store)
  expect(() => canvas.saveCanvasDocument(id, {})).toThrow('[CANVAS_DOCUMENT_UNREADABLE]')
  expect(() => canvas.saveCanvasDocumentIfRevision(id, {}, 1)).toThrow('[CANVAS_DOCUMENT_UNREADABLE]')
  expect(store.db.prepare('SELECT document_json FROM canvas_documents').pluck().get()).toBe('{"windows": [1, 2')
})

test('a damaged document keeps neither the project from its new name nor the cloud from its own copy', () => {
  const store = openTestStore({ userId: 'mei' })
  const { id, workspaceId } = store.projects.createProject('Dawn')
  store.canvas.saveCanvasDocument(id, { windows: [1] })
  store.db.prepare(`UPDATE canvas_documents SET document_json = '{'`).run()
  expect(store.projects.renameProject(id, 'Dusk').name).toBe('Dusk')
  const [queued] = store.repositories.syncOperations.listPending(workspaceId)
  expect(() => store.sync.withSnapshot(queued!)).toThrow('[CANVAS_DOCUMENT_UNREADABLE]')
})

test('many saves of a personal project wait for the cloud as one snapshot, with the media of its workspace', () => {
  const store = openTestStore({ userId: 'mei' })
  const { id, workspaceId } = store.projects.createProject('Dawn')
  const own = addTestBlob(store, 'own')
  const shared = addTestBlob(store, 'shared', 'workspace_local_shared')
  for (let edit = 1; edit <= 3; edit += 1) store.canvas.saveCanvasDocument(id, { edit, images: [own, shared] })
  const operations = store.repositories.syncOperations.listPending(workspaceId)
  expect(operations).toHaveLength(1)
  expect(operations[0]).toMatchObject({ entityType: 'project', entityId: id, operationType: 'upsert', actorId: 'mei' })
  expect(store.sync.withSnapshot(operations[0]!).payload).toMatchObject({
    schemaVersion: 1,
    project: { id },
    canvas: { edit: 3 },
    production: { shows: [], assetBlobs: [{ hash: own }] },
  })
})
