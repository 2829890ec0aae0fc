import { expect, test } from 'vitest'
import { externallyDeletedWorldBindingsSettingKey } from './world-archive'
import { openTestStore, recordChanges } from '../test-store'

/** A world with a live project, which has a show open, and one in the recycle bin. */
function openBoundWorld() {
  const store = openTestStore({ userId: 'mei' })
  const world = store.worlds.createWorld({ name: 'Moon harbour' })
  const live = store.projects.createProjectFromWorld('Dawn', world.id)
  const binned = store.projects.createProjectFromWorld('Dusk', world.id)
  store.db.prepare(`UPDATE projects SET active_show_id = 'show', active_episode_id = 'episode' WHERE id = ?`).run(live.id)
  store.projects.archiveProjectForRecycleBin(binned.id)
  const readProjects = () =>
    store.db
      .prepare('SELECT active_world_id AS worldId, active_show_id AS showId, active_episode_id AS episodeId FROM projects ORDER BY name')
      .all()
  return { store, world, live, binned, readProjects }
}

const UNBOUND = { worldId: null, showId: null, episodeId: null }

test('a world whose folder vanished and came back returns to its projects, also to one in the recycle bin', () => {
  const { store, world, readProjects } = openBoundWorld()
  const bound = readProjects()
  const changes = recordChanges(store)
  store.worldArchive.archiveWorld(world.id)
  expect(store.worlds.getWorld(world.id)).toBeNull()
  expect(readProjects()).toEqual([UNBOUND, UNBOUND])
  expect(() => store.worldArchive.archiveWorld(world.id)).toThrow(`World ${world.id} was not found.`)

  // The name is taken meanwhile: everything stays for another try.
  const usurper = store.worlds.createWorld({ name: 'moon  harbour' })
  const restore = () => store.worldArchive.restoreExternallyDeletedWorld(world.id, world.workspaceId)
  expect(restore).toThrow('[DUPLICATE_NAME]')
  store.worlds.updateWorld(usurper.id, { name: 'Sun harbour' })
  expect(restore()).toMatchObject({ id: world.id, status: 'draft' })
  expect(readProjects()).toEqual(bound)
  expect(restore()).toBeNull()
  expect(store.repositories.settings.getJson(`${externallyDeletedWorldBindingsSettingKey}:${world.id}`)).toBeNull()
  const told = changes.filter(({ worldId }) => worldId === world.id).map(({ scope }) => scope)
  expect(told).toEqual(['worlds', 'projects', 'worlds', 'projects'])
})

test('a world from the recycle bin finds its projects again, except those that have another world', () => {
  const { store, world, live, readProjects } = openBoundWorld()
  const other = store.projects.createProjectFromWorld('Noon', world.id)
  const bundle = store.worlds.getWorld(world.id)!
  const bindings = store.worldArchive.getWorldProjectBindings(world.id)
  expect(bindings).toHaveLength(2)
  store.worldArchive.archiveWorld(world.id)
  expect(() => store.worldArchive.restoreWorldProjectBindings(world.id, bindings)).toThrow('World was not found.')
  const valley = store.worlds.createWorld({ name: 'Reed valley' })
  store.projects.setProjectActiveWorldId(other.id, valley.id)

  const kept = { ...bundle, world: { ...bundle.world, name: 'Moon harbour 2' } }
  expect(store.worldArchive.restoreArchivedWorldFromRecycleBin(kept).world).toMatchObject({ name: 'Moon harbour 2', status: 'draft' })
  store.worldArchive.restoreWorldProjectBindings(world.id, bindings)
  expect(store.requireProject(live.id).activeWorldId).toBe(world.id)
  expect(readProjects()).toEqual([
    { worldId: world.id, showId: 'show', episodeId: 'episode' },
    { ...UNBOUND, worldId: world.id },
    { ...UNBOUND, worldId: valley.id },
  ])
  expect(() => store.worldArchive.restoreArchivedWorldFromRecycleBin(kept)).toThrow(
    'World is already active or belongs to another Workspace.',
  )

  store.db.prepare('DELETE FROM worlds WHERE id = ?').run(valley.id)
  const lost = { ...bundle, world: { ...bundle.world, id: valley.id, name: 'Reed valley' } }
  expect(store.worldArchive.restoreArchivedWorldFromRecycleBin(lost)).toEqual(lost)
})

test('damaged records of the projects restore nothing', () => {
  const { store, world } = openBoundWorld()
  store.worldArchive.archiveWorld(world.id)
  const key = `${externallyDeletedWorldBindingsSettingKey}:${world.id}`
  const { workspaceId } = world
  const damaged = [
    'text',
    { worldId: world.id, workspaceId: 'other', bindings: [] },
    { worldId: world.id, workspaceId, bindings: [{ id: 'p', active_show_id: 1, active_episode_id: null }] },
  ]
  for (const value of damaged) {
    store.repositories.settings.setJson(key, value)
    expect(() => store.worldArchive.restoreExternallyDeletedWorld(world.id, workspaceId)).toThrow(
      'Saved World project bindings are invalid',
    )
  }
  expect(() => store.worldArchive.restoreExternallyDeletedWorld(world.id, 'workspace_local_shared')).toThrow(
    'World belongs to another Workspace.',
  )
  expect(store.worlds.getWorld(world.id)).toBeNull()
})
