/*
 * Checks which version a canvas node shows after versions are stored, repeated, chosen again,
 * refused, or hidden with their project. Each test gets a newly opened database with project p and
 * two blobs. The helper `version` builds an input for node w, and the tests override just the
 * fields that matter. Results are mostly read back through `list`, whose order and `isCurrent`
 * flags carry the assertions.
 */
import type { Database } from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import type { CanvasMediaVersionInput } from '#schema/records/canvas-media-version'
import { CanvasMediaVersionRepository } from './canvas-media-version-repository'
import { insertTestProject, openTestProject, TEST_WORKSPACE_ID } from '../test-project'

let db: Database
let versions: CanvasMediaVersionRepository
let accessible: string[]

beforeEach(() => {
  db = openTestProject()
  accessible = [TEST_WORKSPACE_ID]
  // The callback reads the variable on each call, so a test can reassign `accessible` and the same
  // repository obeys it at once.
  versions = new CanvasMediaVersionRepository(db, () => accessible)
  insertTestProject(db, 'p')
  for (const hash of ['sha256:a', 'sha256:b']) {
    db.prepare(`INSERT INTO asset_blobs (hash, kind, created_at, updated_at) VALUES (?, 'image', '', '')`).run(hash)
  }
})

function version(changes: Partial<CanvasMediaVersionInput> = {}): CanvasMediaVersionInput {
  return {
    projectId: 'p',
    windowId: 'w',
    mediaKind: 'image',
    blobHash: 'sha256:a',
    source: 'generated',
    mimeType: 'image/png',
    sizeBytes: 10,
    width: 4,
    height: 3,
    durationSeconds: null,
    generationRunId: null,
    generationTaskId: null,
    generationSnapshot: { prompt: 'Rain' },
    createdAt: '2024-05-01T08:00:00.000Z',
    ...changes,
  }
}

test('a run that is repeated updates its version and shows it again', () => {
  const first = versions.upsert(version({ generationRunId: 'r' }))
  // The id is its parts in hex: 70 is p, 77 is w, 696d616765 is image and 72756e3a72 is run:r.
  expect(first.id).toBe('canvas_media_version_key_70_77_696d616765_72756e3a72')
  versions.upsert(version({ blobHash: 'sha256:b' }))
  const repeated = versions.upsert(version({ generationRunId: 'r', blobHash: 'sha256:b', createdAt: '2024-05-02T08:00:00.000Z' }))
  expect(repeated).toEqual({ ...first, blobHash: 'sha256:b' })
  // Both rows have the same `createdAt`, as a repeat keeps the first date. The id decides: run:
  // (72…) sorts above blob: (62…).
  expect(versions.list('p', 'w').map((item) => item.isCurrent)).toEqual([true, false])
})

test('a node shows one version, whichever kind it is', () => {
  const image = versions.upsert(version())
  const video = versions.upsert(version({ mediaKind: 'video', createdAt: '2024-05-02T08:00:00.000Z' }))
  const other = versions.upsert(version({ windowId: 'other' }))
  expect(versions.list('p', 'w')).toEqual([video, { ...image, isCurrent: false }])

  expect(versions.activate({ projectId: 'p', windowId: 'w', versionId: image.id })).toEqual(image)
  expect(versions.list('p', 'w')).toEqual([{ ...video, isCurrent: false }, image])
  expect(() => versions.activate({ projectId: 'p', windowId: 'w', versionId: other.id })).toThrow(
    `Canvas media version ${other.id} was not found.`,
  )
})

test('a version that cannot be stored leaves the shown one in place', () => {
  const shown = versions.upsert(version())
  // The current flag is cleared before the insert, so only the rollback of the transaction keeps
  // the old version shown.
  expect(() => versions.upsert(version({ blobHash: 'sha256:unknown' }))).toThrow()
  expect(versions.list('p', 'w')).toEqual([shown])
})

test('the versions of inaccessible projects are neither shown nor written', () => {
  const { id } = versions.upsert(version())
  accessible = ['workspace_personal_1']
  expect(versions.list('p', 'w')).toEqual([])
  expect(() => versions.activate({ projectId: 'p', windowId: 'w', versionId: id })).toThrow(`Canvas media version ${id} was not found.`)
  expect(() => versions.upsert(version())).toThrow('Project p was not found.')
  // An empty workspace list is tested before the project is looked up, hence the different
  // message.
  accessible = []
  expect(() => versions.upsert(version())).toThrow('No accessible workspace is available.')
})
