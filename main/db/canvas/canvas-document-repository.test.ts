/*
 * Checks the canvas document repository against a real test database, from plain revisioned saves
 * to the storage of large documents in parts. Most tests save through the repository and then read
 * through a second instance or by SQL, so that they see what is stored and not what the first
 * instance remembers. The sizes of the sample texts are chosen to fall on either side of the
 * repository's limits, which decide whether a document is one text, a text with changes beside it,
 * or parts alone. Changing those limits can make a test exercise another path than its name says.
 */
import { describe, expect, test } from 'vitest'
import { applyCanvasChanges } from '#schema/canvas/canvas-changes'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { SampleEditor } from '#schema/canvas/sample-edits'
import type { JsonRecord } from '#schema/record-reading'
import { runAtOnce } from '#schema/run-at-once'
import { CanvasDocumentRepository } from './canvas-document-repository'
import { openTestProject } from '../test-project'

/**
 * Hands out the database too, for tests that look at rows or damage them.
 */
function openDocuments() {
  const db = openTestProject()
  return { db, documents: new CanvasDocumentRepository(db) }
}

test('a save based on an older revision loses and gets the newer document', () => {
  const { documents } = openDocuments()
  // A missing document counts as revision 0, so expecting 3 fails, and there is no snapshot to
  // answer with.
  expect(documents.saveIfRevision('project_1', { by: 'nobody' }, 3)).toEqual({ saved: false, snapshot: null })
  expect(documents.saveIfRevision('project_1', { by: 'first' }, 0)).toEqual({
    saved: true,
    snapshot: { document: { by: 'first' }, revision: 1 },
  })
  expect(documents.saveIfRevision('project_1', { by: 'late starter' }, 0)).toMatchObject({ saved: false, snapshot: { revision: 1 } })
  expect(documents.saveIfRevision('project_1', { by: 'winner' }, 1).saved).toBe(true)
  expect(documents.saveIfRevision('project_1', { by: 'loser' }, 1)).toEqual({
    saved: false,
    snapshot: { document: { by: 'winner' }, revision: 2 },
  })
  expect(documents.getSnapshot('project_1')).toEqual({ document: { by: 'winner' }, revision: 2 })
})

test('an unconditional save overwrites, and a deleted document starts again at 1', () => {
  const { documents } = openDocuments()
  expect(documents.get('project_1')).toBeNull()
  documents.save('project_1', { version: 1 })
  expect(documents.save('project_1', { version: 2 })).toEqual({ document: { version: 2 }, revision: 2 })
  // Deleting removes the row that holds the revision, so the next save counts from 0 again and
  // stores 1.
  documents.delete('project_1')
  expect(documents.save('project_1', { version: 3 }).revision).toBe(1)
})

test('only JSON objects are documents', () => {
  const { documents } = openDocuments()
  // The cast gets values past the type check that could arrive at run time. They are refused while
  // the content is prepared, before anything is written.
  for (const value of [null, [], 'text'] as never[]) {
    expect(() => documents.save('project_1', value)).toThrow('Canvas document must be a JSON object.')
    expect(() => documents.saveIfRevision('project_1', value, 0)).toThrow('Canvas document must be a JSON object.')
  }
  expect(documents.get('project_1')).toBeNull()
})

// The first text is cut off and isn't JSON at all. The second is valid JSON but no object, so a
// check for validity alone would let it be overwritten.
test.each(['{"windows":[{"id":"a"', '[]'])('a stored text that cannot be read (%s) is reported and never overwritten', (text) => {
  const { db, documents } = openDocuments()
  // Written by SQL, as the repository itself would refuse such a document.
  db.prepare(`INSERT INTO canvas_documents (project_id, document_json, updated_at, revision) VALUES ('project_1', ?, '2026', 7)`).run(text)
  expect(() => documents.getSnapshot('project_1')).toThrow('[CANVAS_DOCUMENT_UNREADABLE]')
  expect(() => documents.save('project_1', {})).toThrow('[CANVAS_DOCUMENT_UNREADABLE]')
  // 0 fails on the revision, while 7 matches and is stopped by the check that the text is
  // readable. Both then try to answer with the stored snapshot, which throws.
  for (const revision of [0, 7]) expect(() => documents.saveIfRevision('project_1', {}, revision)).toThrow('[CANVAS_DOCUMENT_UNREADABLE]')
  expect(db.prepare('SELECT document_json AS text, revision FROM canvas_documents').get()).toEqual({ text, revision: 7 })
})

test('a small document stays one text, and its writer learns how it is stored', () => {
  const { db, documents } = openDocuments()
  const document = createSampleDocument(['lamp', 'desk', 'door', 'sea'].map((id) => createSampleWindow({ id })))
  documents.save('project_1', document)
  // The undefined `seed` has no place in JSON. The answer must lack the key, as the writer
  // compares its next edit with what is really stored.
  const edited = {
    ...document,
    windows: document.windows.with(1, createSampleWindow({ id: 'desk', data: { prompt: 'Oak', seed: undefined } })),
  }
  const stored = documents.saveChanges('project_1', document, edited, 1)
  expect(stored).toMatchObject({ windows: [{}, { data: { prompt: 'Oak' } }, {}, {}] })
  // Strict equality also tells a key that is undefined from one that is absent, which `toEqual`
  // does not.
  expect(new CanvasDocumentRepository(db).getSnapshot('project_1')).toStrictEqual({ document: stored, revision: 2 })
  // Below 200,000 bytes the whole text is written again, so no change is left beside it.
  expect(db.prepare('SELECT count(*) FROM canvas_document_changes').pluck().get()).toBe(0)
})

describe('a large document', () => {
  // 23 characters 50,000 times make 1,150,000: above the 200,000 from which changes are stored
  // apart, and far below the 16,000,000 from which a document has nothing but parts.
  const text = 'Rain over the harbour. '.repeat(50_000)
  const novel = createSampleWindow({ id: 'novel', data: { text } })

  function openLarge(...ids: string[]) {
    const { db, documents } = openDocuments()
    const document = createSampleDocument([novel, ...ids.map((id) => createSampleWindow({ id }))])
    documents.save('project_1', document)
    return {
      ...{ db, documents, document },
      // The stored text without the changes beside it, to see whether a save has rewritten it.
      wholeText: () => db.prepare<[], string>('SELECT document_json FROM canvas_documents').pluck().get(),
    }
  }

  test('is after every edit what was saved, while its text is hardly ever written again', () => {
    const { db, documents, document, wholeText } = openLarge()
    let [stored, revision, wholeWrites, news] = [document as JsonRecord, 1, 0, 0]
    const versions = new Map([[revision, stored]])
    for (let seed = 1; seed <= 8; seed += 1) {
      const editor = new SampleEditor(`anna${seed}`, seed)
      for (let step = 0; step < 5; step += 1) {
        const edited = editor.edit(stored as CanvasDocument).document
        // One step in five also reverses the windows, so that a change of order alone has to be
        // stored as well.
        const windows = step === 2 ? edited.windows.toReversed() : edited.windows
        // The round trip gives a copy that shares no object with `stored`, so differences can't be
        // told by identity.
        const after = JSON.parse(JSON.stringify({ ...edited, windows })) as JsonRecord
        const before = wholeText()
        const saved = documents.saveChanges('project_1', stored, after, revision)
        // When too much differs nothing has been saved yet, and the whole document is written at
        // the same expected revision.
        if (!saved) documents.saveIfRevision('project_1', after, revision)
        revision += 1
        stored = saved ?? after
        wholeWrites += wholeText() === before ? 0 : 1
        expect(stored, `seed ${seed}, step ${step}`).toEqual(after)
        expect(new CanvasDocumentRepository(db).getSnapshot('project_1')).toEqual({ document: stored, revision })

        versions.set(revision, stored)
        // The seed sets how far back to ask, never before revision 1. At seed 3, step 0 the
        // revision is 12, so the news since 9 are read.
        const former = Math.max(1, revision - seed)
        const since = documents.getNews('project_1', former)
        // There are no news when the changes can't tell the difference, such as after the whole
        // text was written later than that revision.
        if (!since) continue
        news += 1
        expect(since.revision).toBe(revision)
        expect(applyCanvasChanges(versions.get(former) as CanvasDocument, since.changes), `since ${former}`).toEqual(stored)
      }
    }
    // Out of 40 saves. The changes add up to half the size of the text before it has to be written
    // again.
    expect(wholeWrites).toBeLessThan(5)
    // Keeps the check of the news from passing merely because nearly all rounds were skipped.
    expect(news).toBeGreaterThan(15)
  })

  test('takes changes only of the version that is stored, and only while they are a small part of it', () => {
    const { db, documents, document } = openLarge('lamp')
    const renamed = { ...document, title: 'Dusk' }
    // Revision 1 is stored, so changes made to a revision 2 don't fit.
    expect(documents.saveChanges('project_1', document, renamed, 2)).toBeUndefined()
    expect(documents.saveChanges('project_1', document, { windows: [] }, 1)).toBeUndefined()
    // A changed title means storing the whole window again, with its 1,150,000 characters. That is
    // more than half of the stored text, so it isn't taken as a change.
    const rewritten = { ...document, windows: [{ ...novel, title: 'Another' }] }
    expect(documents.saveChanges('project_1', document, rewritten, 1)).toBeUndefined()
    expect(documents.getSnapshot('project_1')).toEqual({ document, revision: 1 })

    expect(documents.saveChanges('project_1', document, renamed, 1)).toEqual(renamed)
    // The refused writer gets the document with its change applied, not the bare text of revision
    // 1.
    expect(documents.saveIfRevision('project_1', rewritten, 1)).toEqual({ saved: false, snapshot: { document: renamed, revision: 2 } })
    expect(documents.saveIfRevision('project_1', rewritten, 2).saved).toBe(true)
    expect(documents.getSnapshot('project_1')).toEqual({ document: rewritten, revision: 3 })
    documents.delete('project_1')
    expect(db.prepare('SELECT count(*) FROM canvas_document_changes').pluck().get()).toBe(0)
  })

  test('is searched with its changes, and is one text again for whoever copies its row', () => {
    const { documents, document, wholeText } = openLarge()
    // The new window exists only in the changes, so a search of the text alone would miss 'mara'.
    const after = { ...document, windows: [novel, createSampleWindow({ id: 'hero', data: { entityId: 'mara' } })] }
    documents.saveChanges('project_1', document, after, 1)
    expect([documents.holdsText('project_1', 'mara'), documents.holdsText('project_1', 'chen')]).toEqual([true, false])
    expect(documents.listNaming(['project_1'], ['mara'])).toEqual([{ projectId: 'project_1', document: after }])
    expect(documents.hasNodes('project_1')).toBe(true)

    const version = documents.getVersion('project_1')
    documents.joinChanges()
    expect(JSON.parse(wholeText() ?? '')).toEqual(after)
    // Joining alters how the document is stored, not what it says, so nobody who compares versions
    // should take it for a new one.
    expect(documents.getVersion('project_1')).toEqual(version)
    // The text still holds both windows. The stored list of windows, now empty, has to outweigh
    // it.
    documents.saveChanges('project_1', after, { ...after, windows: [] }, 2)
    expect(documents.hasNodes('project_1')).toBe(false)
  })

  test('is stored in parts alone when it is very large, whatever is done to it', () => {
    const { db, documents } = openDocuments()
    // 15 texts of 1,150,000 characters make over 17 million, beyond the limit of 16,000,000. The
    // number in front makes each text different.
    const chapters = Array.from({ length: 15 }, (_, at) => createSampleWindow({ id: `chapter${at}`, data: { text: at + text } }))
    const wholeLength = () => db.prepare<[], number>('SELECT length(document_json) FROM canvas_documents').pluck().get()
    const first = createSampleDocument(chapters)
    documents.save('project_1', first)
    const versions: JsonRecord[] = [first]
    // Each edit starts from the first document: one window removed, then one added with a new
    // title, then all of them changed and reversed. The last is far more than half of the
    // document, but in parts there is no such limit.
    const edits = [
      { windows: chapters.slice(1) },
      { windows: [...chapters.slice(1), createSampleWindow({ id: 'lamp' })], title: 'Dusk' },
      { windows: chapters.toReversed().map((chapter) => ({ ...chapter, title: 'Another' })) },
    ]
    for (const [index, edit] of edits.entries()) {
      const after = { ...first, ...edit }
      expect(documents.saveChanges('project_1', versions.at(-1)!, after, index + 1)).toEqual(after)
      versions.push(after)
      const reopened = new CanvasDocumentRepository(db)
      expect(reopened.getSnapshot('project_1')).toEqual({ document: after, revision: index + 2 })
      // The placeholder text keeps revision 1 while the parts move on, so the news since 1 can
      // still be told from the parts.
      expect(applyCanvasChanges(first, reopened.getNews('project_1', 1)!.changes)).toEqual(after)
      expect(wholeLength()).toBeLessThan(100)
    }
    // The windows are found although the text has none. The lamp came with the second edit and not
    // the third, so its part must have been deleted.
    expect([documents.hasNodes('project_1'), documents.holdsText('project_1', 'lamp')]).toEqual([true, false])

    // The first step notes the version, and the save in between raises it. Reading on could mix
    // two versions, so the end must answer undefined, not a document.
    const steps = documents.getInSteps('project_1')
    steps.next()
    documents.save('project_1', { ...first, title: 'Dawn' })
    let step = steps.next()
    while (!step.done) step = steps.next()
    expect(step.value).toBeUndefined()
    documents.joinChanges()
    // Joining writes one text even beyond the limit at which saving changes over to parts.
    expect(wholeLength()).toBeGreaterThan(16_000_000)
    expect(documents.get('project_1')).toEqual({ ...first, title: 'Dawn' })
  })

  test('with a change that cannot be read is reported and never overwritten', () => {
    const { db, documents, document } = openLarge('lamp')
    documents.saveChanges('project_1', document, { ...document, title: 'Dusk' }, 1)
    db.exec(`UPDATE canvas_document_changes SET value_json = '{"id":'`)
    // The first instance remembers this version as readable and would skip the check before
    // saving. A new one has to look.
    const reopened = new CanvasDocumentRepository(db)
    expect(() => reopened.get('project_1')).toThrow('[CANVAS_DOCUMENT_UNREADABLE]')
    expect(() => reopened.save('project_1', {})).toThrow('[CANVAS_DOCUMENT_UNREADABLE]')
  })
})

test('a serial that arrives is written in steps, of which nobody sees anything before its end or after a kill', () => {
  const { db, documents } = openDocuments()
  // 29 characters 7,000 times make 203,000, and 120 windows of that about 24 million, so the
  // content is prepared in parts.
  const text = 'Gulls rise over the harbour. '.repeat(7000)
  const document = createSampleDocument(Array.from({ length: 120 }, (_, at) => createSampleWindow({ id: `node-${at}`, data: { text } })))
  const listProjects = () => db.prepare('SELECT id FROM projects').pluck().all()
  const killed = documents.prepareContent(document)
  // A second project row appears once there is a place for the parts. One more step writes the
  // first 50 of them, and then the generator is dropped without being closed, as when the program
  // is killed.
  while (listProjects().length === 1) killed.next()
  killed.next()
  expect(documents.get('project_1')).toBeNull()

  // A new instance clears what earlier runs left before it makes its own place, so the killed
  // attempt doesn't pile up.
  const restarted = new CanvasDocumentRepository(db)
  const content = runAtOnce(restarted.prepareContent(document))
  expect(restarted.get('project_1')).toBeNull()
  // The parts change their project in the same transaction that stores the document, and the
  // temporary project is deleted there too.
  restarted.saveIfRevision('project_1', document, 0, content)
  expect(restarted.getSnapshot('project_1')).toEqual({ document, revision: 1 })
  expect(listProjects()).toEqual(['project_1'])
  expect(db.prepare('SELECT DISTINCT project_id FROM canvas_document_changes').pluck().all()).toEqual(['project_1'])
})
