import { expect, test } from 'vitest'
import { CanvasDocumentRepository } from './canvas-document-repository'
import { openTestProject } from '../test-project'

function openDocuments() {
  const db = openTestProject()
  return { db, documents: new CanvasDocumentRepository(db) }
}

test('a save based on an older revision loses and gets the newer document', () => {
  const { documents } = openDocuments()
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
  documents.delete('project_1')
  expect(documents.save('project_1', { version: 3 }).revision).toBe(1)
})

test('only JSON objects are documents', () => {
  const { documents } = openDocuments()
  for (const value of [null, [], 'text'] as never[]) {
    expect(() => documents.save('project_1', value)).toThrow('Canvas document must be a JSON object.')
    expect(() => documents.saveIfRevision('project_1', value, 0)).toThrow('Canvas document must be a JSON object.')
  }
  expect(documents.get('project_1')).toBeNull()
})

test.each(['{"windows":[{"id":"a"', '[]'])('a stored text that cannot be read (%s) is reported and never overwritten', (text) => {
  const { db, documents } = openDocuments()
  db.prepare(`INSERT INTO canvas_documents (project_id, document_json, updated_at, revision) VALUES ('project_1', ?, '2026', 7)`).run(text)
  expect(() => documents.getSnapshot('project_1')).toThrow('[CANVAS_DOCUMENT_UNREADABLE]')
  expect(() => documents.save('project_1', {})).toThrow('[CANVAS_DOCUMENT_UNREADABLE]')
  for (const revision of [0, 7]) expect(() => documents.saveIfRevision('project_1', {}, revision)).toThrow('[CANVAS_DOCUMENT_UNREADABLE]')
  expect(db.prepare('SELECT document_json AS text, revision FROM canvas_documents').get()).toEqual({ text, revision: 7 })
})
