/*
 * Tests world synchronization between two devices, home and studio, which share one cloud. The
 * cases cover the personal copy of a shared world, both outcomes of a conflict, a pull that fails
 * or is overtaken by an edit, and names that clash. Several start from one prepared disagreement,
 * in which home has already synced its version and studio has not. The order of the sync calls
 * matters throughout, since a device learns of the other's changes only when it syncs.
 */
import { expect, test } from 'vitest'
import { addTestBlob } from '../store/test-store'
import { openTestDevices, type TestDevice } from './test-devices'

/** A world that both devices have renamed since they agreed; the cloud has the name given at home. */
async function disagree() {
  const devices = await openTestDevices()
  const { home, studio } = devices
  const { id } = home.store.worlds.createWorld({ name: 'Harbour' })
  await home.sync()
  await studio.sync()
  home.store.worlds.updateWorld(id, { name: 'Theirs' })
  // The shared asset gives the cloud's side an image that studio lacks, so taking that side
  // involves a download. It also shows whether a rejected side is dropped as a whole and not just
  // by its name.
  home.store.worlds.attachWorldSharedAsset(id, { kind: 'style', blobHash: addTestBlob(home.store) })
  await home.sync()
  studio.store.worlds.updateWorld(id, { name: 'Mine' })
  return { ...devices, id, nameAt: ({ store }: TestDevice) => store.worlds.getWorld(id)?.world.name }
}

test('a shared world is synced through one personal copy, which its later edits do not reach', async () => {
  const { home, studio } = await openTestDevices()
  const { worlds } = home.store
  const { id } = worlds.createWorld({ name: 'Harbour', workspaceId: 'workspace_local_shared' })
  // There is no personal copy yet, hence nothing that a pull could be compared with.
  await expect(home.service.previewWorldPull(id)).rejects.toThrow('PERSONAL_WORLD_COPY_REQUIRED')
  // Taken before the prop is added, so the snapshot hash no longer matches when this preview is
  // executed further down.
  const stale = await home.service.previewWorldPush(id)
  const prop = worlds.createProp(id, { name: 'Lantern' })
  const image = addTestBlob(home.store, 'lantern', 'workspace_local_shared')
  worlds.attachPropAsset(prop.id, { blobHash: image })
  // Read between the two attachments, so it is the prop's revision with the first image. The
  // lookup on the other device below depends on that.
  const { revision } = worlds.getWorld(id)!.props[0]!
  worlds.attachPropAsset(prop.id, { blobHash: addTestBlob(home.store, 'new lantern', 'workspace_local_shared') })
  await expect(home.service.executeWorldSync({ preview: stale })).rejects.toThrow('SYNC_PREVIEW_STALE')

  const preview = await home.service.previewWorldPush(id)
  // Entries come in the order in which the snapshot is flattened: the world, its props, then the
  // assets. The asset has no label of its own and so bears the name of its prop.
  expect(preview.changes.slice(0, 3).map(({ action, entityType, name }) => [action, entityType, name])).toEqual([
    ['add', 'world', 'Harbour'],
    ['add', 'prop', 'Lantern'],
    ['add', 'asset', 'Lantern'],
  ])
  const { worldId } = await home.service.executeWorldSync({ preview })
  worlds.updateWorld(id, { name: 'Old harbour' })
  // The rename touched only the shared world. The mapped copy still matches the cloud, so there is
  // nothing to push.
  expect(await home.service.previewWorldPush(id)).toMatchObject({ worldId, createsPersonalCopy: false, localChanged: false, changes: [] })

  expect(await studio.service.listCloudWorlds()).toMatchObject([{ id: worldId, name: 'Harbour', existsLocally: false }])
  await studio.service.executeWorldSync({ preview: await studio.service.previewWorldPull(worldId) })
  // The first image has since been replaced on the prop, but it must reach studio all the same.
  expect(studio.store.blobs.getAssetFile(image)).not.toBeNull()
  // What a shot has locked is known on the other device, too.
  const propRefs = [{ id: studio.store.worlds.getWorld(worldId)!.props[0]!.id, revision }]
  expect(studio.store.production.assembleShotReferences({ worldId, shotId: 'shot', propRefs }).references).toMatchObject([
    { blobHash: image },
  ])

  home.store.worldArchive.archiveWorld(worldId)
  expect(() => home.store.sync.createPersonalWorldFork(id)).toThrow('The mapped personal World copy is unavailable.')
  // With its copy archived, the shared world needs an explicit renewal. The new copy is made from
  // the world as it is now, hence 'Old harbour', and later calls return this same copy.
  const renewed = home.store.sync.createPersonalWorldFork(id, { renewsDeleted: true })
  expect(renewed.world).toMatchObject({ name: 'Old harbour' })
  expect(home.store.sync.createPersonalWorldFork(id).world.id).toBe(renewed.world.id)
})

/**
 * The name is the one expected on both devices: studio is the local side and called the world
 * 'Mine', while home's 'Theirs' is in the cloud.
 */
const choices = [
  { resolution: 'local_wins', name: 'Mine' },
  { resolution: 'remote_wins', name: 'Theirs' },
] as const
for (const { resolution, name } of choices) {
  // A conflict can be settled by executing the preview again with a resolution, or from the list
  // of conflicts; both ways must end alike.
  for (const way of ['preview', 'list'] as const) {
    test(`${resolution} through the ${way} leaves both devices with that side`, async () => {
      const { home, studio, id, nameAt } = await disagree()
      const preview = await studio.service.previewWorldPush(id)
      expect(preview.changes[0]).toMatchObject({ action: 'modify', fields: ['name'] })
      // Without a resolution the call changes neither name. It reports the conflict, which the
      // list then shows under the local name.
      expect(await studio.service.executeWorldSync({ preview })).toMatchObject({ status: 'conflict' })
      const [conflict] = studio.store.sync.listPersonalSyncConflicts()
      expect([conflict?.name, studio.store.sync.getPersonalSyncStatus('world', id)]).toEqual(['Mine', 'conflict'])
      if (way === 'preview') await studio.service.executeWorldSync({ preview, resolution })
      else await studio.service.resolveConflict(conflict!, resolution)
      await studio.sync(false)
      // Home syncs after studio, because under 'local_wins' it has to fetch the name that studio
      // pushed.
      await home.sync()
      expect([nameAt(home), nameAt(studio), studio.store.sync.getPersonalSyncStatus('world', id)]).toEqual([name, name, 'synced'])
    })
  }
}

test('what the user decided against does not come back with the next edit of the other device', async () => {
  const { home, studio, id, nameAt } = await disagree()
  await studio.service.executeWorldSync({ preview: await studio.service.previewWorldPush(id) })
  await studio.service.resolveConflict(studio.store.sync.listPersonalSyncConflicts()[0]!, 'local_wins')
  // Home adds the character before it has heard of the decision, so its edit still builds on the
  // rejected version.
  home.store.worlds.createCharacter(id, { name: 'Lan' })
  // Home syncs a second time to pick up anything that studio sent in between.
  for (const device of [home, studio, home]) await device.sync()
  for (const device of [home, studio]) {
    expect(nameAt(device)).toBe('Mine')
    // The shared asset belonged to the rejected side and must stay gone, while the character was
    // created after the conflict and must survive.
    expect(device.store.worlds.getWorld(id)).toMatchObject({ sharedAssets: [], characters: [{ name: 'Lan' }] })
  }
})

test("taking the cloud's side gives up nothing when the download fails, nor what is edited during it", async () => {
  const { cloud, during, studio, id, nameAt } = await disagree()
  const takeTheirs = async () =>
    studio.service.executeWorldSync({ preview: await studio.service.previewWorldPull(id), resolution: 'remote_wins' })
  cloud.faults.at('download', { kind: 'fail', status: 500 })
  await expect(takeTheirs()).rejects.toThrow('HTTP 500')
  // The status is still 'conflict' after the failed download, so the local edit is kept and the
  // user can choose again.
  expect(studio.store.sync.getPersonalSyncStatus('world', id)).toBe('conflict')
  const edit = () => studio.store.worlds.updateWorld(id, { name: 'Newer' })
  // The edit lands while the download is running, after the operation and revision were noted. The
  // pull must then stop instead of replacing the newer name.
  await expect(during('download', takeTheirs, edit)).rejects.toThrow('SYNC_PREVIEW_STALE')
  expect(nameAt(studio)).toBe('Newer')
})

test('Worlds and projects that two devices give one name at once are told apart, alike on both', async () => {
  const { home, studio } = await openTestDevices()
  const worldIds = ['Quay', 'Pier'].map((name) => home.store.worlds.createWorld({ name }).id)
  for (const device of [home, studio]) await device.sync()
  for (const [at, { store }] of [home, studio].entries()) {
    // Each device renames a different world: home turns 'Quay' into 'Port', and studio does the
    // same with 'Pier'.
    store.worlds.updateWorld(worldIds[at]!, { name: 'Port' })
    store.projects.createProject('New')
  }
  for (const device of [home, studio, home, studio]) await device.sync()
  // Mapping names to ids makes the comparison strict: the same world and the same project must
  // carry the suffix on both devices.
  const [one, other] = [home, studio].map(({ store }) =>
    [store.worlds.listWorlds(), store.projects.listProjects()].map((all) => new Map(all.map(({ id, name }) => [name, id]))),
  )
  expect(one).toEqual(other)
  // Only the set of names is fixed here; which of the two gets '-1' is left open.
  expect(one!.map((names) => new Set(names.keys()))).toEqual([new Set(['Port', 'Port-1']), new Set(['New', 'New-1'])])
})
