/*
 * Two devices, home and studio, sync with each other, and a project or World that one of them
 * deleted comes back through the recycle bin. Each has its own store, folder on disk and bin, and
 * `settle` takes changes through all of these. The device that holds a change settles first, as
 * the other can receive only what has been sent by then. At the end the tests look for what a
 * return could lose: files, texts, pictures, and nodes or characters that were new.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { restoreReplacedWork } from '#schema/canvas/replaced-work/index'
import { addTestBlob } from '../store/test-store'
import { newFolder, startService, textNode } from '../workspace-folder/test-folder'
import { openTestDevices, type TestDevice } from './test-devices'

async function openDevices() {
  const devices = await openTestDevices()
  async function open(device: TestDevice) {
    const [folder, root] = [await startService(device.store), newFolder()]
    await folder.selectRoot(root)
    const settle = async () => {
      // What the first sync brings into the store gets its flush and rescan in the second run,
      // which then syncs once more.
      for (let run = 0; run < 2; run++) {
        await folder.flushPendingChanges()
        await folder.rescan()
        await device.sync()
      }
    }
    return { ...device, root, folder, settle }
  }
  return [await open(devices.home), await open(devices.studio)] as const
}

test('a deleted project that another device brings back leaves the recycle bin with all that was in its folder', async () => {
  const [home, studio] = await openDevices()
  const { id } = home.store.projects.createProject('Dawn')
  const write = (text: string) => home.folder.saveCanvasDocument(id, { windows: [textNode('Notes', text)], connections: [] })
  // Searches the folder of studio alone; the paths are relative to its root.
  const findFile = (name: string) => readdirSync(studio.root, { recursive: true, encoding: 'utf8' }).find((path) => path.endsWith(name))
  const carryOver = () => home.settle().then(studio.settle)
  write('one')
  await carryOver()
  const directory = findFile('Dawn.project')!
  // Goes straight to the disk of studio, so this is content of the folder that the canvas document
  // doesn't hold.
  writeFileSync(join(studio.root, directory, 'budget.csv'), '1,2')
  const deleted = await home.folder.recycleBin.moveProjectToRecycleBin(id)
  await carryOver()
  // Shows that the deletion did arrive; without this the empty list at the end would prove
  // nothing.
  expect(await studio.folder.recycleBin.listRecycleBinItems()).toHaveLength(1)
  await home.folder.recycleBin.restoreRecycleBinItems([deleted.id])
  write('two')
  await carryOver()
  // The first round ends with studio, so home needs another one to take in what studio sent last.
  await carryOver()

  expect(await studio.folder.recycleBin.listRecycleBinItems()).toEqual([])
  expect(findFile('budget.csv')).toBe(join(directory, 'budget.csv'))
  expect([home, studio].map(({ store }) => store.canvas.getCanvasDocument(id)?.windows)).toMatchObject([
    [{ data: { text: 'two' } }],
    [{ data: { text: 'two' } }],
  ])
})

test('a project that returns with later work says of nothing that it was replaced which the other device had had', async () => {
  const [home, studio] = await openDevices()
  const { id } = home.store.projects.createProject('Dawn')
  const write = (text: string) => home.folder.saveCanvasDocument(id, { windows: [textNode('Notes', text)], connections: [] })
  write('one')
  await home.settle()
  await studio.settle()
  const deleted = await home.folder.recycleBin.moveProjectToRecycleBin(id)
  await home.settle()
  await studio.settle()
  await home.folder.recycleBin.restoreRecycleBinItems([deleted.id])
  write('two')
  await home.settle()
  await studio.settle()

  const [notes] = (studio.store.canvas.getCanvasDocument(id) as CanvasDocument).windows
  // `toEqual` allows no further fields, so a record of 'one' as replaced work would fail here.
  // Studio had 'one' from home, so 'two' has replaced nothing of its own.
  expect(notes?.data).toEqual({ text: 'two' })
})

test('what was written right before a project was deleted is there when another device brings back what it has', async () => {
  const [home, studio] = await openDevices()
  const { id } = home.store.projects.createProject('Dawn')
  home.folder.saveCanvasDocument(id, { windows: [textNode('Notes', 'one')], connections: [] })
  await home.settle()
  await studio.settle()
  studio.folder.saveCanvasDocument(id, { windows: [textNode('Notes', 'two'), textNode('Scene', 'new')], connections: [] })
  // Flushed but not synced: home still has 'one' alone when it learns that the project is gone.
  await studio.folder.flushPendingChanges()
  await studio.folder.recycleBin.moveProjectToRecycleBin(id)
  await studio.settle()
  await home.settle()
  const [deleted] = await home.folder.recycleBin.listRecycleBinItems()
  await home.folder.recycleBin.restoreRecycleBinItems([deleted!.id])
  await home.settle()
  await studio.settle()

  const [notes] = (studio.store.canvas.getCanvasDocument(id) as CanvasDocument).windows
  // Home restored its own state, so 'one' is the text again, and 'two' is kept with the node as
  // replaced work.
  expect([notes?.data.text, restoreReplacedWork('text-editor', notes!.data)?.data.text]).toEqual(['one', 'two'])
  // Home never had this node, so it has no place in the restored canvas and becomes an item of its
  // own in the bin.
  expect(await studio.folder.recycleBin.listRecycleBinItems()).toMatchObject([{ displayName: 'Scene', previewText: 'new' }])
})

test('so are the pictures and texts of a deleted World, in the histories of its assets, and who was made last', async () => {
  const [home, studio] = await openDevices()
  const { id: worldId } = home.store.worlds.createWorld({ name: 'Harbour' })
  const { id: entityId } = home.store.worlds.createCharacter(worldId, { name: 'Ann', dna: { profile: 'The pilot' } })
  await home.settle()
  await studio.settle()
  // Home gets none of the next changes before the deletion: another profile, a second character
  // and a picture.
  studio.store.worlds.updateCharacter(entityId, { dna: { profile: 'The keeper' } })
  studio.store.worlds.createCharacter(worldId, { name: 'Bo' })
  const image = { blobHash: addTestBlob(studio.store), imageVersion: { source: 'generated' as const } }
  studio.store.generatedWorldAssets.materializeGeneratedWorldAsset({ worldId, kind: 'character', entityId, name: 'Ann', ...image })
  await studio.folder.flushPendingChanges()
  await studio.folder.recycleBin.moveWorldToRecycleBin(worldId)
  await studio.settle()
  await home.settle()
  const [deleted] = await home.folder.recycleBin.listRecycleBinItems()
  await home.folder.recycleBin.restoreRecycleBinItems([deleted!.id])
  await home.settle()
  await studio.settle()

  const { characters, assetImageVersions } = studio.store.worlds.getWorld(worldId)!
  expect(characters).toMatchObject([{ name: 'Ann', dna: { profile: 'The pilot' } }])
  const assetTexts = { profile: 'The keeper' }
  // The picture joins the history without becoming the current one, and the profile that studio
  // wrote is found in its `assetTexts`.
  expect(assetImageVersions).toMatchObject([{ blobHash: image.blobHash, isCurrent: false, generationSource: { assetTexts } }])
  expect(await studio.folder.recycleBin.listRecycleBinItems()).toMatchObject([{ displayName: 'Bo' }])
})
