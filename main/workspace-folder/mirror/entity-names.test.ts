import { expect, test } from 'vitest'
import { openTestDevices } from '../../sync/test-devices'
import { newFolder, startService, textNode } from '../test-folder'

test('a new name that another computer sends is kept where the project and the World were edited later', async () => {
  const devices = await openTestDevices()
  const open = async ({ store, sync }: typeof devices.home) => {
    const folder = await startService(store)
    await folder.selectRoot(newFolder())
    const settle = async () => {
      for (let run = 0; run < 2; run++) {
        await folder.flushPendingChanges()
        await folder.rescan()
        await sync()
      }
    }
    return { store, folder, settle }
  }
  const [home, studio] = [await open(devices.home), await open(devices.studio)]
  const worldId = home.store.worlds.createWorld({ name: 'Harbour' }).id
  const { id } = home.store.projects.createProjectFromWorld('Dawn', worldId)
  await home.settle()
  await studio.settle()
  await home.folder.renameProject(id, 'Dusk')
  await home.folder.updateWorld(worldId, { name: 'Port' })
  studio.folder.saveCanvasDocument(id, { windows: [textNode('Notes', 'later')], connections: [] })
  studio.store.worlds.createProp(worldId, { name: 'Rope' })
  for (const each of [studio, home, studio, home]) await each.settle()
  for (const { repositories } of [home.store, studio.store])
    expect([repositories.projects.get(id)?.name, repositories.worlds.getWorldRecord(worldId)?.name]).toEqual(['Dusk', 'Port'])
})
