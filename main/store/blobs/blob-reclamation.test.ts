import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { addTestBlob, openTestStore } from '../test-store'

function filePaths(store: ReturnType<typeof openTestStore>, blobHash: string): string[] {
  return store.db.prepare<[string], string>('SELECT file_path FROM asset_files WHERE blob_hash = ?').pluck().all(blobHash)
}

test('the media that only a deleted project showed can go, files and all', () => {
  const store = openTestStore()
  const project = store.projects.createProject('Dawn')
  const dropped = addTestBlob(store, 'dropped')
  const stored = addTestBlob(store, 'stored')
  store.db.prepare('DELETE FROM blob_workspace_refs WHERE blob_hash = ?').run(dropped)
  store.blobReferences.bindBlobToWorkspace(dropped, project.workspaceId, 'canvas_node', `${project.id}:node`)
  const remove = (blobHash: string, paths = filePaths(store, blobHash)) => store.blobReclamation.deleteUnreferencedCasBlob(blobHash, paths)
  const [path] = filePaths(store, dropped)

  expect(remove(dropped)).toBe(false)
  store.projects.deleteProject(project.id)
  expect(remove(stored)).toBe(false)
  expect(remove(dropped, [])).toBe(false)
  // A second copy that isn't offered, such as one in a project's folder, keeps the blob.
  store.db
    .prepare(
      `INSERT INTO asset_files (id, blob_hash, file_path, availability, created_at, updated_at) VALUES ('copy', ?, '/elsewhere', 'missing', '', '')`,
    )
    .run(dropped)
  expect(remove(dropped, [path!])).toBe(false)
  expect(existsSync(path!)).toBe(true)
  store.db.prepare(`DELETE FROM asset_files WHERE id = 'copy'`).run()
  expect(remove(dropped, [join(path!, '..', '.', path!.split(/[\\/]/).at(-1)!)])).toBe(true)
  expect(existsSync(path!)).toBe(false)
  expect(remove(dropped, [path!])).toBe(false)
})

test('content that names a blob without a reference keeps it', () => {
  const store = openTestStore()
  const { id } = store.repositories.worlds.createWorld({ name: 'Moon harbour' })
  const blobHash = addTestBlob(store)
  store.repositories.worlds.attachWorldSharedAsset(id, { kind: 'style_ref', blobHash })
  store.db.prepare('DELETE FROM blob_workspace_refs').run()
  const paths = filePaths(store, blobHash)
  expect(store.blobReclamation.deleteUnreferencedCasBlob(blobHash, paths)).toBe(false)
  expect(existsSync(paths[0]!)).toBe(true)
})

test('lists the blobs of everything that is live, whoever it belongs to', () => {
  const store = openTestStore()
  const blobs = new Map<string, string>()
  const blob = (name: string) => {
    blobs.set(addTestBlob(store, name), name)
    return [...blobs.keys()].at(-1)!
  }
  const { worlds, generationTasks, canvasMediaVersions } = store.repositories
  const live = store.projects.createProject('Live')
  const archived = store.projects.createProject('Archived')
  store.canvas.saveCanvasDocument(live.id, {
    windows: [{ id: 'node', data: { imageBlobHash: blob('on the canvas') } }],
    background: `tovan://blob/${blob('only in an address')}`,
  })
  store.canvas.saveCanvasDocument(archived.id, { image: blob('of an archived project') })
  store.projects.archiveProjectForRecycleBin(archived.id)
  for (const windowId of ['node', 'removed node']) {
    canvasMediaVersions.upsert({
      ...{ projectId: live.id, windowId, mediaKind: 'image', blobHash: blob(`shown before by the ${windowId}`), source: 'uploaded' },
      ...{
        mimeType: null,
        sizeBytes: null,
        width: null,
        height: null,
        durationSeconds: null,
        generationRunId: null,
        generationTaskId: null,
      },
      ...{ generationSnapshot: { reference: blob(`reference of the ${windowId}`) }, createdAt: '2024-05-01T08:00:00.000Z' },
    })
  }
  const world = worlds.createWorld({ name: 'Moon harbour', style: { image: blob('in a style') } })
  worlds.createCharacter(world.id, { name: 'Mei', voiceProfile: { sampleBlobHash: blob('a voice') } })
  const gone = worlds.createWorld({ name: 'Reed valley', lore: { image: blob('of an archived world') } })
  const scene = worlds.createScene(gone.id, { name: 'Pier' })
  worlds.attachSceneAsset(scene.id, { role: 'reference', blobHash: blob('in a revision of an archived world') })
  worlds.archiveWorld(gone.id)
  const ownership = store.resolveGenerationOwnership(undefined, 'local_byok')
  generationTasks.create('queued', 'image', { image: blob('input of a queued task') }, ownership)
  generationTasks.create('done', 'image', { image: blob('input of a finished task') }, ownership)
  generationTasks.settleForExecution('done', ownership, { result: {} })
  store.setAccessContext('mei')
  blob('of another account')
  store.setAccessContext(null)

  expect(new Set(store.blobReclamation.listActiveMediaBlobHashes().map((blobHash) => blobs.get(blobHash)))).toEqual(
    new Set([
      'on the canvas',
      'shown before by the node',
      'reference of the node',
      'in a style',
      'a voice',
      'in a revision of an archived world',
      'input of a queued task',
      'of another account',
    ]),
  )
  store.db.prepare(`UPDATE canvas_documents SET document_json = '{' WHERE project_id = ?`).run(live.id)
  expect(() => store.blobReclamation.listActiveMediaBlobHashes()).toThrow('[CANVAS_DOCUMENT_UNREADABLE]')
})
