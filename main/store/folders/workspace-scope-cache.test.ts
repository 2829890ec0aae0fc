import { rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { LocalStore } from '../local-store'
import { addTestBlob, openTestStore, recordChanges } from '../test-store'
import { rewriteWorkspaceScopeCache } from './workspace-scope-cache'

const SHARED = 'workspace_local_shared'

/** Another folder's new workspace, and what the folder service makes of a project and a world for it. */
function openIsolation() {
  const store = openTestStore()
  const blobHash = addTestBlob(store)
  const world = store.repositories.worlds.createWorld({ name: 'Moon harbour' })
  store.repositories.worlds.attachWorldSharedAsset(world.id, { kind: 'style_ref', blobHash })
  const project = store.projects.createProjectFromWorld('Dawn', world.id)
  const show = store.repositories.shots.createShow({ projectId: project.id, worldId: world.id, title: 'Tides' })
  const episode = store.repositories.shots.upsertEpisode({ projectId: project.id, showId: show.id, title: 'One' })
  store.repositories.shots.createShot(episode.id, { index: 1, prompt: 'The tide' })
  const bundle = store.repositories.worlds.getWorld(world.id)!
  const stored = store.workspaces.captureWorkspaceScopeCache(SHARED, [project.id, 'unknown'])
  const scope = bindNewFolder(store, SHARED)
  const copied = [project, world, show, episode, ...stored.shots, ...bundle.sharedAssets].map(({ id }) => String(id))
  const ids = new Map([[SHARED, scope], ...copied.map((id) => [id, `new_${id}`] as const)])
  return { store, scope, blobHash, ids, stored, cache: rewriteWorkspaceScopeCache(stored, ids), bundle: rewriteJsonValue(bundle, ids) }
}

function bindNewFolder(store: LocalStore, requested: string): string {
  const folders = ['first', 'second'].map((name) => join(store.userDataFolder, name))
  for (const folder of folders) mkdirSync(folder)
  store.workspaces.bindLocalWorkspaceScope(folders[0]!, requested)
  return store.workspaces.bindLocalWorkspaceScope(folders[1]!, requested)
}

test('copies a project with its production rows and its world into another local workspace, once', () => {
  const { store, scope, stored, cache, bundle, blobHash } = openIsolation()
  const projectId = `new_${String(stored.projects[0]!.id)}`
  const changes = recordChanges(store)
  store.workspaces.restoreIsolatedWorkspaceCache(scope, [bundle], cache)
  store.workspaces.restoreIsolatedWorkspaceCache(scope, [bundle], cache)
  expect(changes).toEqual([])
  expect(store.projects.listProjects()).toMatchObject([
    {
      id: projectId,
      name: 'Dawn',
      workspaceId: scope,
      activeWorldId: bundle.world.id,
      documentStorageKey: `tovan-studio-project-document:${projectId}`,
    },
  ])
  const [episode] = store.repositories.shots.listEpisodes({ projectId })
  expect(store.repositories.shots.listShots(episode!.id)).toMatchObject([{ prompt: 'The tide' }])
  expect(store.blobReferences.canAccessBlob(blobHash)).toBe(true)
})

test('a project that comes without its world is bound to none', () => {
  const { stored, ids, bundle } = openIsolation()
  const withoutWorld = new Map([...ids].filter(([, id]) => id !== bundle.world.id))
  expect(rewriteWorkspaceScopeCache(stored, withoutWorld).projects[0]!.active_world_id).toBeNull()
})

test('a copied world opens no blob that was never in a local shared workspace', () => {
  const { store, scope, cache, bundle } = openIsolation()
  store.setAccessContext('mei')
  const secret = addTestBlob(store, 'secret')
  store.setAccessContext(null)
  store.activateLocalWorkspace(scope)
  bundle.sharedAssets[0]!.blobHash = secret
  store.workspaces.restoreIsolatedWorkspaceCache(scope, [bundle], cache)
  expect(store.blobReferences.canAccessBlob(secret)).toBe(false)
})

const refusals = [
  { name: 'a project of another workspace', change: { workspace_id: SHARED }, message: 'Invalid isolated project owner.' },
  { name: 'a column that is none', change: { 'name) VALUES (1); --': 1 }, message: 'Invalid isolated cache column.' },
]
test.each(refusals)('$name undoes the whole copy', ({ change, message }) => {
  const { store, scope, cache, bundle } = openIsolation()
  Object.assign(cache.projects[0]!, change)
  expect(() => store.workspaces.restoreIsolatedWorkspaceCache(scope, [bundle], cache)).toThrow(message)
  expect(store.repositories.worlds.listWorlds()).toEqual([])
  store.activateLocalWorkspace(SHARED)
  expect(() => store.workspaces.restoreIsolatedWorkspaceCache(scope, [], cache)).toThrow('Workspace changed during scope isolation.')
})
