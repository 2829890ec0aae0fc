import { expect, test } from 'vitest'
import { addTestBlob, openTestStore, recordChanges } from '../test-store'

const SHARED = 'workspace_local_shared'

test('a project from a world belongs to the workspace of that world and is bound to it', () => {
  const store = openTestStore({ userId: 'mei' })
  const shared = store.repositories.worlds.createWorld({ name: 'Moon harbour', workspaceId: SHARED })
  const changes = recordChanges(store)
  const project = store.projects.createProjectFromWorld('  Dawn  ', shared.id)
  expect(project).toMatchObject({ name: 'Dawn', workspaceId: SHARED, activeWorldId: shared.id })
  expect(changes).toEqual([{ scope: 'projects', projectId: project.id, worldId: shared.id }])
  expect(() => store.projects.createProjectFromWorld('dawn', shared.id)).toThrow('[DUPLICATE_NAME]')

  const own = store.repositories.worlds.createWorld({ name: 'Reed valley' })
  expect(() => store.projects.setProjectActiveWorldId(project.id, own.id)).toThrow(
    'A Project and its World must belong to the same Workspace.',
  )
  expect(store.projects.setProjectActiveWorldId(project.id, null).activeWorldId).toBeNull()
  expect(changes.at(-1)).toEqual({ scope: 'projects', projectId: project.id })
})

test('a project comes back from the recycle bin with all that it had', () => {
  const store = openTestStore({ userId: 'mei' })
  const world = store.repositories.worlds.createWorld({ name: 'Moon harbour' })
  const project = store.projects.createProjectFromWorld('Dawn', world.id)
  const show = store.repositories.shots.createShow({ projectId: project.id, worldId: world.id, title: 'Tides' })
  store.canvas.saveCanvasDocument(project.id, { windows: [] })

  store.projects.archiveProjectForRecycleBin(project.id)
  expect(store.projects.listProjects()).toEqual([])
  expect(() => store.settings.setActiveProjectId(project.id)).toThrow(`Project ${project.id} was not found.`)
  expect(pendingOperations(store)).toEqual([{ entityId: project.id, operationType: 'delete' }])

  const other = store.projects.createProject('Dawn')
  expect(() => store.projects.restoreProjectFromRecycleBin(project, null)).toThrow('[DUPLICATE_NAME]')
  const restored = store.projects.restoreProjectFromRecycleBin({ ...project, name: 'Dawn 2' }, { windows: [{ id: 'node' }] })
  expect(restored).toMatchObject({ id: project.id, name: 'Dawn 2', activeWorldId: world.id })
  expect(store.canvas.getCanvasDocumentSnapshot(project.id)).toEqual({ document: { windows: [{ id: 'node' }] }, revision: 2 })
  expect(store.repositories.shots.listShows({ projectId: project.id }).map(({ id }) => id)).toEqual([show.id])
  expect(pendingOperations(store)).toEqual([
    { entityId: other.id, operationType: 'upsert' },
    { entityId: project.id, operationType: 'upsert' },
  ])
  expect(() => store.projects.restoreProjectFromRecycleBin(restored, null)).toThrow('The project is already active.')
})

test('a folder that came back restores its project only from the recycle bin of its own workspace', () => {
  const store = openTestStore({ userId: 'mei' })
  const { id, workspaceId } = store.projects.createProject('Dawn')
  const changes = recordChanges(store)
  expect(store.projects.restoreExternallyDeletedProject('unknown', workspaceId)).toBeNull()
  expect(store.projects.restoreExternallyDeletedProject(id, workspaceId)).toBeNull()
  expect(changes).toEqual([])
  store.projects.archiveProjectForRecycleBin(id)
  expect(() => store.projects.restoreExternallyDeletedProject(id, SHARED)).toThrow('Project belongs to another Workspace.')
  expect(store.projects.restoreExternallyDeletedProject(id, workspaceId)).toMatchObject({ id, name: 'Dawn' })
})

test.each(['live', 'in the recycle bin'])('deletes a project that is %s for good, with its references to media', (state) => {
  const store = openTestStore()
  const project = store.projects.createProject('Dawn')
  const other = store.projects.createProject('Dusk')
  const blobHash = addTestBlob(store)
  const { blobReferences } = store
  store.db
    .prepare(
      `INSERT INTO local_assistant_inputs (id, project_id, owner_key, manifest_json, created_at) VALUES ('input', ?, 'anonymous', '{}', 0)`,
    )
    .run(project.id)
  blobReferences.bindBlobToWorkspace(blobHash, SHARED, 'assistant_input', 'input')
  for (const { id } of [project, other]) {
    blobReferences.bindBlobToWorkspace(blobHash, SHARED, 'canvas_node', `${id}:node`)
    blobReferences.bindBlobToWorkspace(blobHash, SHARED, 'canvas_media_history', `${id}:version`)
  }
  store.canvas.saveCanvasDocument(project.id, { windows: [] })
  if (state !== 'live') store.projects.archiveProjectForRecycleBin(project.id)

  store.projects.deleteProject(project.id)
  expect(store.projects.listProjects()).toEqual([other])
  expect(store.repositories.canvasDocuments.get(project.id)).toBeNull()
  const references = store.db.prepare('SELECT reference_id FROM blob_workspace_refs').pluck().all()
  expect(new Set(references)).toEqual(new Set([blobHash, `${other.id}:node`, `${other.id}:version`]))
  expect(() => store.projects.deleteProject(project.id)).toThrow(`Project ${project.id} was not found.`)
})

test('takes over the well-formed projects that the interface kept by itself', () => {
  const store = openTestStore()
  const record = { id: 'p1', name: 'Dawn', documentStorageKey: 'older-key', createdAt: '2024-01-01', updatedAt: '2024-01-02', extra: 1 }
  const unusable = ['', '../../x', 'x'.repeat(300)].map((id) => ({ ...record, id }))
  const projects = store.projects.importLegacyProjects([record, ...unusable, { id: 'p2', name: 'No key' }, null], 'p1')
  expect(projects).toEqual([
    {
      id: 'p1',
      workspaceId: SHARED,
      name: 'Dawn',
      documentStorageKey: 'older-key',
      activeWorldId: null,
      createdAt: '2024-01-01',
      updatedAt: '2024-01-02',
    },
  ])
  expect(store.settings.getActiveProjectId()).toBe('p1')
})

function pendingOperations(store: ReturnType<typeof openTestStore>) {
  return store.repositories.syncOperations
    .listPending(store.creationWorkspace().id)
    .map(({ entityId, operationType }) => ({ entityId, operationType }))
}
