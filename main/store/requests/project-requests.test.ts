import { expect, test } from 'vitest'
import { addTestBlob } from '../test-store'
import { openTestRequests } from './test-requests'

test('the page keeps projects and their canvas, and every window hears of it', async () => {
  const { localStore, broadcast, store, mountFolder } = openTestRequests()
  await mountFolder()
  broadcast.mockClear()
  const project = await localStore.createProject('Dawn')
  expect(broadcast.mock.calls).toEqual([
    ['localStore.onDidChange', { scope: 'projects', projectId: project.id, occurredAt: expect.any(String) }],
  ])
  await localStore.saveCanvasDocument(project.id, { windows: [] })
  const lost = await localStore.saveCanvasDocumentIfRevision(project.id, { windows: [{ id: 'mine' }] }, 0)
  expect(lost).toEqual({ saved: false, snapshot: { document: { windows: [] }, revision: 1 } })
  expect(await localStore.getCanvasDocument(project.id)).toEqual({ windows: [] })

  await localStore.setActiveProjectId(project.id)
  expect(await localStore.getActiveProjectId()).toBe(project.id)
  expect(await localStore.setActiveProjectId(null)).toBeUndefined()
  expect(await localStore.getActiveProjectId()).toBeNull()

  const blobHash = addTestBlob(store)
  const version = {
    projectId: project.id,
    windowId: 'node',
    mediaKind: 'image',
    blobHash,
    source: 'uploaded',
    createdAt: '2024-05-01',
  } as const
  expect(await localStore.upsertCanvasMediaVersion(version)).toMatchObject({ width: null, generationRunId: null, generationSnapshot: {} })
})

test('takes over the projects of an older interface, and leaves out what is none', async () => {
  const { localStore } = openTestRequests({ userId: null })
  const times = { createdAt: '2024-05-01T08:00:00.000Z', updatedAt: '2024-05-01T08:00:00.000Z' }
  const old = { id: 'old', name: 'Dawn', documentStorageKey: 'key', ...times }
  expect(await localStore.importLegacyProjects([old, { id: 'x' }, null], 'old')).toMatchObject([{ id: 'old' }])
  expect(await localStore.getActiveProjectId()).toBe('old')
})

test('what is deleted goes to the recycle bin', async () => {
  const { localStore, mountFolder } = openTestRequests()
  await mountFolder()
  const { id } = await localStore.createProject('Dawn')
  const world = await localStore.createWorld({ name: 'Salt Street', lore: {}, style: {} })
  expect(await localStore.deleteProject(id)).toMatchObject({ kind: 'project' })
  expect(await localStore.archiveWorld(world.id)).toMatchObject({ kind: 'world' })
  expect([...(await localStore.listProjects()), ...(await localStore.listWorlds())]).toEqual([])
  await expect(localStore.deleteProject(id)).rejects.toThrow(`Project ${id} was not found.`)
})
