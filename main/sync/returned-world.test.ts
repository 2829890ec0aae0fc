/*
 * Checks which World a project has as its active one after Worlds were deleted and restored on
 * devices that sync. The tests change the stores directly, with no folder in between, and then
 * call `sync` on one device after the other. A device can pass on only what has reached it by
 * then, so the order of these calls is part of each case.
 */
import { expect, test } from 'vitest'
import { shareProject, type TestDevice } from './test-devices'

/**
 * Undefined where the store has no such project, which is how a deleted one shows here.
 */
const worldOf = ({ store }: TestDevice, projectId: string) => store.repositories.projects.get(projectId)?.activeWorldId

test('a World that was deleted returns to its projects on every device, also to one that was made since', async () => {
  const { home, studio, id, worldId } = await shareProject()
  home.store.worldArchive.archiveWorld(worldId)
  for (const device of [home, studio]) await device.sync()
  home.store.worldArchive.restoreArchivedWorld(worldId)
  const later = home.store.projects.createProjectFromWorld('Dusk', worldId).id
  for (const device of [home, studio]) await device.sync()
  for (const device of [home, studio]) expect([id, later].map((project) => worldOf(device, project))).toEqual([worldId, worldId])
})

test('a World that one device deletes and the other goes on with stays that of its projects', async () => {
  const { home, studio, id, worldId, write } = await shareProject()
  home.store.worldArchive.archiveWorld(worldId)
  write(home, 'edited without it')
  studio.store.worlds.updateWorld(worldId, { name: 'Port' })
  // Home sends its deletion, studio meets it with the new name, and home goes again to take in the
  // outcome.
  for (const device of [home, studio, home]) await device.sync()
  for (const device of [home, studio]) expect(worldOf(device, id)).toBe(worldId)
})

test('a project stays deleted when another device has deleted or restored its World meanwhile', async () => {
  const { home, studio, id, worldId } = await shareProject()
  home.store.projects.archiveProjectForRecycleBin(id)
  studio.store.worldArchive.archiveWorld(worldId)
  studio.store.worldArchive.restoreArchivedWorld(worldId)
  for (const device of [home, studio, home]) await device.sync()
  for (const device of [home, studio]) expect(worldOf(device, id)).toBeUndefined()
})

test('a project that has another World since the first was deleted gets back whichever of the two returns', async () => {
  const { home, id, worldId, openDevice } = await shareProject()
  const later = home.store.worlds.createWorld({ name: 'Port' }).id
  home.store.worldArchive.archiveWorld(worldId)
  await home.sync()
  // Opened after the deletion was synced, so laptop gets to know the project when its first World
  // is gone already.
  const laptop = await openDevice()
  await laptop.sync()
  laptop.store.projects.setProjectActiveWorldId(id, later)
  const settle = async () => {
    for (const device of [laptop, home, laptop]) await device.sync()
  }
  await settle()
  home.store.worldArchive.archiveWorld(later)
  await settle()
  home.store.worldArchive.restoreArchivedWorld(later)
  await settle()
  expect([home, laptop].map((device) => worldOf(device, id))).toEqual([later, later])
  home.store.worldArchive.restoreArchivedWorld(worldId)
  await settle()
  for (const device of [home, laptop]) {
    // The World that returns last doesn't push out the active one; it is back with the project
    // through the show that belongs to it.
    expect(worldOf(device, id)).toBe(later)
    expect(device.store.production.listShows({ projectId: id })).toMatchObject([{ worldId }])
  }
})
