/*
 * Fixed sequences of deleting and restoring on one device, while another edits or restores, check
 * that the merge keeps both sides' work. They cover canvas nodes, clips, films, scenes, projects
 * and worlds. Most hinge on when a device syncs: the deletion reaches the cloud before the
 * restoration, so it can't simply cancel out in the local queue. The last test checks instead
 * which synced snapshot stays in the database after a removal.
 */
import { expect, test } from 'vitest'
import type { JsonRecord } from '#schema/record-reading'
import { shareProject, type TestDevice } from './test-devices'

const NODE = { id: 'item', title: 'Quay', data: {} }
const CLIP = { id: 'item', trimStart: 0, volume: 1 }

for (const { name, put, item, changes } of [
  {
    name: 'node',
    // The sibling 'other' stays in the document throughout, so leaving out the item deletes just
    // that and not the whole list.
    put: (nodes: JsonRecord[]) => ({ windows: [{ id: 'other' }, ...nodes] }),
    item: NODE,
    changes: [{ title: 'Pier' }, { data: { text: 'Rain' } }],
  },
  {
    name: 'clip of a film',
    put: (clips: JsonRecord[]) => ({ windows: [{ id: 'film', type: 'composition', data: { clips: [{ id: 'other' }, ...clips] } }] }),
    item: CLIP,
    changes: [{ trimStart: 2 }, { volume: 0.5 }],
  },
]) {
  test(`a ${name} that one device deletes and restores keeps what both have changed of it`, async () => {
    const { home, studio, id } = await shareProject()
    const save = ({ store }: TestDevice, ...items: JsonRecord[]) => store.canvas.saveCanvasDocument(id, put(items))
    save(home, item)
    await home.sync()
    await studio.sync()

    // No items means that the item is deleted. The studio doesn't sync until both have made their
    // changes, so it edits a copy that never went away.
    save(home)
    await home.sync()
    save(home, { ...item, ...changes[0] })
    save(studio, { ...item, ...changes[1] })
    // The studio's change meets the deletion first, then home sends the restored item, and the
    // last sync brings the studio the result. For the node that is title 'Pier' with text 'Rain'.
    for (const device of [studio, home, studio]) await device.sync()
    for (const { store } of [home, studio]) {
      expect(store.canvas.getCanvasDocument(id)).toEqual(put([{ ...item, ...changes[0], ...changes[1] }]))
    }
  })
}

test('a film that is deleted and restored after one of its clips was keeps what both have changed of it', async () => {
  const { home, studio, id } = await shareProject()
  const film = (...clips: JsonRecord[]) => ({ id: 'film', type: 'composition', data: { clips: [{ id: 'other' }, ...clips] } })
  const save = ({ store }: TestDevice, ...windows: JsonRecord[]) => store.canvas.saveCanvasDocument(id, { windows })
  // The clip is there, gone and there again, with a sync after each state, so the cloud has seen
  // its deletion before the film around it is deleted too.
  for (const windows of [[film(CLIP)], [film()], [film(CLIP)]]) {
    save(home, ...windows)
    await home.sync()
  }
  await studio.sync()

  save(home)
  await home.sync()
  save(home, film({ ...CLIP, trimStart: 2 }))
  save(studio, film({ ...CLIP, volume: 0.5 }))
  for (const device of [studio, home, studio]) await device.sync()
  for (const { store } of [home, studio]) {
    expect(store.canvas.getCanvasDocument(id)).toEqual({ windows: [film({ ...CLIP, trimStart: 2, volume: 0.5 })] })
  }
})

test('a place that one device deletes and restores keeps what both have changed of it', async () => {
  const { home, studio, worldId, sceneId } = await shareProject()
  const { undoToken } = home.store.worldAssetDeletion.deleteWorldAssets({ worldId, assets: [{ kind: 'scene', entityId: sceneId }] })
  await home.sync()
  home.store.worldAssetDeletion.undoWorldAssetDeletion(undoToken)
  home.store.worlds.updateScene(sceneId, { description: 'Rain' })
  studio.store.worlds.updateScene(sceneId, { name: 'Pier' })
  for (const device of [studio, home, studio]) await device.sync()
  for (const { store } of [home, studio]) {
    // The array must match in length as well, so a restored scene that came back as a second one
    // beside the edited one would fail.
    expect(store.worlds.getWorld(worldId)?.scenes).toMatchObject([{ name: 'Pier', description: 'Rain' }])
  }
})

test('a project that one device deletes and restores keeps what another has changed and deleted of it meanwhile', async () => {
  const { home, studio, id } = await shareProject()
  const save = ({ store }: TestDevice, ...windows: JsonRecord[]) => store.canvas.saveCanvasDocument(id, { windows })
  save(home, NODE, { id: 'other' })
  await home.sync()
  await studio.sync()

  // Taken before the deletion, because the restoration below needs the record of the project.
  const project = home.store.requireProject(id)
  home.store.projects.archiveProjectForRecycleBin(id)
  await home.sync()
  // This renames one node and also deletes 'other' by leaving it out. Home's restored copy still
  // has both as they were, and must bring back neither the old title nor the deleted node.
  save(studio, { ...NODE, title: 'Pier' })
  await studio.sync()
  home.store.projects.restoreProjectFromRecycleBin(project, null)
  for (const device of [home, studio]) await device.sync()
  for (const { store } of [home, studio]) expect(store.canvas.getCanvasDocument(id)).toEqual({ windows: [{ ...NODE, title: 'Pier' }] })
})

test('a project that another device restores than the one that deleted it has also what was written right before', async () => {
  const { home, studio, id, worldId, write, read } = await shareProject()
  write(home, 'last words')
  home.store.worlds.updateWorld(worldId, { name: 'Port' })
  // The studio hasn't synced since these changes. It first hears of them together with the
  // deletion, and must still restore the project and the world with the new text and name.
  await home.sync()
  const project = home.store.requireProject(id)
  home.store.projects.archiveProjectForRecycleBin(id)
  home.store.worldArchive.archiveWorld(worldId)
  await home.sync()
  await studio.sync()
  studio.store.worldArchive.restoreArchivedWorld(worldId)
  studio.store.projects.restoreProjectFromRecycleBin(project, null)
  for (const device of [studio, home]) await device.sync()
  for (const device of [home, studio]) {
    expect([read(device), device.store.worlds.getWorld(worldId)?.world.name]).toEqual(['last words', 'Port'])
  }
})

test('after the next start nothing is kept of a project that was removed for good', async () => {
  const { home, id } = await shareProject()
  const { db, projects, repositories } = home.store
  const readKept = () => db.prepare('SELECT payload_json FROM synced_snapshots WHERE entity_id = ?').pluck().get(id)
  projects.archiveProjectForRecycleBin(id)
  await home.sync()
  // Called directly to do the clean-up of a start. A project in the recycle bin keeps its
  // snapshot, since it may be restored. After the final removal the row is still there, but its
  // payload is an empty object.
  repositories.syncOperations.recoverInterrupted()
  expect(readKept()).toContain('first')
  projects.deleteProject(id)
  await home.sync()
  repositories.syncOperations.recoverInterrupted()
  expect(readKept()).toBe('{}')
})
