import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { addTestBlob } from '../test-store'
import { openTestRequests } from './test-requests'

async function exportProject() {
  const requests = openTestRequests()
  const { localStore, dialogs, store } = requests
  await requests.mountFolder()
  const filePath = join(store.userDataFolder, 'dawn.tovanproject')
  const project = await localStore.createProject('Dawn: one')
  await localStore.saveCanvasDocument(project.id, { windows: [{ id: 'node', data: { imageBlobHash: addTestBlob(store) } }] })
  dialogs.answers.push(filePath)
  expect(await localStore.exportProjectPackage(project.id)).toMatchObject({ filePath, includedBlobCount: 1, embeddedWorldId: null })
  expect(dialogs.shown).toEqual([
    {
      defaultPath: 'Dawn- one.tovanproject',
      filters: [{ name: expect.objectContaining({ en: 'Tovan Project' }), extensions: ['tovanproject'] }],
    },
  ])
  return { ...requests, project, filePath }
}

test('a project package is looked at first, then imported as the user decides', async () => {
  const { localStore, dialogs, project, filePath, openPage, told } = await exportProject()
  dialogs.answers.push([filePath], [filePath], [])
  const first = await localStore.selectProjectPackage()
  const second = await localStore.selectProjectPackage()
  expect(second).toMatchObject({ sourceProjectId: project.id, projectConflict: true, worldConflict: false })
  expect(await localStore.selectProjectPackage()).toBeNull()

  const gone = 'Project package import selection is no longer available.'
  await expect(localStore.importProjectPackage(first!.selectionId)).rejects.toThrow(gone)
  await expect(openPage().localStore.importProjectPackage(second!.selectionId)).rejects.toThrow(gone)
  await localStore.discardProjectPackageImportSelection(first!.selectionId)
  await expect(localStore.importProjectPackage(second!.selectionId, { projectMode: 'all' as never })).rejects.toThrow('Project import mode')
  const imported = await localStore.importProjectPackage(second!.selectionId, { projectMode: 'duplicate' })
  expect(imported).toMatchObject({ projectImportMode: 'duplicate', sourceProjectId: project.id, importedBlobCount: 1 })
  expect(told.mock.calls).toEqual([['localStore.onProjectPackageImportProgress', { selectionId: second!.selectionId, share: 1 }]])
  expect(await localStore.getCanvasDocument(imported.projectId)).toEqual(await localStore.getCanvasDocument(project.id))
  await expect(localStore.importProjectPackage(second!.selectionId)).rejects.toThrow(gone)
})

test('a package or a store that has changed since must be looked at again', async () => {
  const { localStore, dialogs, filePath, store } = await exportProject()
  const other = await localStore.createProject('Dusk')
  const otherPath = join(store.userDataFolder, 'dusk.tovanproject')
  dialogs.answers.push(otherPath, [filePath])
  await localStore.exportProjectPackage(other.id)
  const selection = await localStore.selectProjectPackage()
  copyFileSync(otherPath, filePath)
  const changed = 'Project package or local conflicts changed. Select the file again.'
  await expect(localStore.importProjectPackage(selection!.selectionId)).rejects.toThrow(changed)
  await expect(localStore.importProjectPackage(selection!.selectionId)).rejects.toThrow('no longer available')
})

test('a world travels as a file', async () => {
  const { localStore, dialogs, store } = openTestRequests()
  const { id: worldId } = await localStore.createWorld({ name: 'Moon harbour' })
  const filePath = join(store.userDataFolder, 'harbour.world')
  dialogs.answers.push(null, filePath, [filePath])
  expect(await localStore.exportWorldPackage(worldId)).toBeNull()
  expect(await localStore.exportWorldPackage(worldId)).toMatchObject({ worldId, filePath })
  expect(await localStore.importWorldPackage({ mode: 'duplicate' })).toMatchObject({
    sourceWorldId: worldId,
    worldName: 'Moon harbour copy',
  })
  await expect(localStore.exportWorldPackage('w')).rejects.toThrow('World w was not found.')
})
