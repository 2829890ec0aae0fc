/*
 * Reads and changes the worlds in the browser's stored state, as one part of a content store. The
 * state is a list of bundles, each holding a world beside its assets. Reads take a fresh state and
 * shape the result, while changes edit the state in place inside a callback given to
 * changeWorldState or changeWorld. Names are checked inside that callback too, against the very
 * state that is being changed.
 */
import { createId } from '#schema/canvas/create-id'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import type { WorldRecord } from '#schema/records/world'
import type { ContentStore } from '../local-store'
import { requireFreeName } from './free-name'
import { latestFirst, now } from './timestamps'
import { type BrowserWorldState, changeWorld, changeWorldState, readBrowserWorldState, visibleBrowserBundle } from './world-state'

export const worlds = {
  async listWorkspaces() {
    return [{ id: LOCAL_SHARED_WORKSPACE_ID, kind: 'local_shared', name: 'Local' }]
  },

  // Lore and style are stripped here, so a caller that needs them has to ask for the single world.
  async listWorlds() {
    return readBrowserWorldState()
      .bundles.filter(({ world }) => world.status !== 'archived' && world.status !== 'deleted')
      .map(({ world: { lore: _lore, style: _style, ...summary } }) => summary)
      .sort(latestFirst)
  },

  // Finds archived worlds as well, since the status isn't looked at. An unknown id gives null.
  async getWorld(worldId) {
    const bundle = readBrowserWorldState().bundles.find(({ world }) => world.id === worldId)
    return bundle ? visibleBrowserBundle(bundle) : null
  },

  async createWorld(input) {
    return changeWorldState((state) => {
      const workspaceId = input.workspaceId ?? LOCAL_SHARED_WORKSPACE_ID
      // Taken once, so that a new world has exactly the same time of creation and of change.
      const createdAt = now()
      const world: WorldRecord = {
        id: createId('world'),
        workspaceId,
        ownerId: null,
        name: requireFreeName('world', worldsOf(state, workspaceId), input.name),
        lore: input.lore ?? {},
        style: input.style ?? {},
        revision: 1,
        status: 'draft',
        createdAt,
        updatedAt: createdAt,
      }
      const assets = { characters: [], characterAssets: [], scenes: [], sceneAssets: [], props: [], propAssets: [] }
      state.bundles.unshift({ world, ...assets, sharedAssets: [], assetImageVersions: [] })
      return world
    })
  },

  async updateWorld(worldId, { name, lore, style, status }) {
    // A field left undefined keeps its value, and the revision grows by one even if nothing else
    // changes. The world's own id goes along with the name, so that "Harbour town" can become
    // "Harbour Town" without being refused as taken by itself.
    return changeWorld(worldId, ({ world }, state) =>
      Object.assign(world, {
        name: name === undefined ? world.name : requireFreeName('world', worldsOf(state, world.workspaceId), name, worldId),
        lore: lore ?? world.lore,
        style: style ?? world.style,
        status: status ?? world.status,
        revision: world.revision + 1,
      }),
    )
  },

  /** For good: a browser has no recycle bin. */
  async archiveWorld(worldId) {
    changeWorldState((state) => {
      state.bundles = state.bundles.filter(({ world }) => world.id !== worldId)
    })
  },
} satisfies Partial<ContentStore>

/**
 * Worlds of every status are included, unlike in the list, so an archived world is still among
 * those a new name is checked against.
 */
function worldsOf({ bundles }: BrowserWorldState, workspaceId: string): WorldRecord[] {
  return bundles.map(({ world }) => world).filter((world) => world.workspaceId === workspaceId)
}
