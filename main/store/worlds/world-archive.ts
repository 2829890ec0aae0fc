import { createDuplicateNameErrorMessage, findDuplicateName } from '#schema/entity-names'
import { isRecord, readString, toRecord } from '#schema/record-reading'
import type { WorldBundle, WorldRecord } from '#schema/records/world'
import type { WorldProjectBinding } from '../../db'
import type { StoreCore } from '../store-core'
import { bindWaitingProjects, releaseProjects } from '../synced/waiting-projects'
import type { Worlds } from './worlds'
import { announceWorldChange } from './world-writes'

/** Followed by a colon and the world's id. */
export const externallyDeletedWorldBindingsSettingKey = 'local_workspace.externally_deleted_world_bindings'

/** Takes deleted worlds out of sight, with all that belongs to them, and brings them back to the projects that used them. */
export class WorldArchive {
  readonly #core: StoreCore
  readonly #worlds: Worlds

  constructor(core: StoreCore, worlds: Worlds) {
    this.#core = core
    this.#worlds = worlds
  }

  /** Remembers the projects for the case that it comes back. */
  archiveWorld(worldId: string): void {
    this.#core.write(() => {
      const { settings, worlds } = this.#core.repositories
      const { workspaceId } = worlds.requireWorld(worldId)
      // A folder that vanishes as a whole may have taken the projects along before.
      const bindings = this.getWorldProjectBindings(worldId, { includeArchived: true })
      settings.setJson(savedBindingsKey(worldId), { worldId, workspaceId, bindings })
      worlds.archiveWorld(worldId)
      this.#core.enqueueSyncDeletion('world', worldId, workspaceId)
      this.#core.emitChange('worlds', { worldId })
      if (releaseProjects(this.#core, worldId, workspaceId).length > 0) this.#core.emitChange('projects', { worldId })
    })
  }

  /** Those that an archived world had. */
  getEarlierProjectBindings(worldId: string): WorldProjectBinding[] {
    const { bindings } = toRecord(this.#core.repositories.settings.getJson(savedBindingsKey(worldId)))
    return isBindingList(bindings) ? bindings : []
  }

  getWorldProjectBindings(worldId: string, { includeArchived = false } = {}): WorldProjectBinding[] {
    return this.#core.repositories.projects.listWorldBindings(this.#requireWorld(worldId), { includeArchived })
  }

  /** Also those of projects in the recycle bin, which may come back later. */
  restoreWorldProjectBindings(worldId: string, bindings: readonly WorldProjectBinding[]): void {
    this.#core.write(() => this.#bindProjects(this.#requireWorld(worldId), bindings, { includeArchived: true }))
  }

  /** The stored content counts; only when there is none any more, the kept bundle is stored as a whole. */
  restoreArchivedWorldFromRecycleBin(bundle: WorldBundle): WorldBundle {
    const { id, workspaceId, name, status } = bundle.world
    return this.#core.write(() => {
      this.#core.requireExecutionWorkspace(workspaceId)
      const row = this.#core.repositories.worlds.findWorldStanding(id)
      if (!row) return this.#worlds.replaceWorldBundle(bundle)
      if (row.workspaceId !== workspaceId || !row.deletedAt) throw new Error('World is already active or belongs to another Workspace.')
      this.#revive(id, name, status)
      const restored = this.#worlds.getWorld(id)
      if (!restored) throw new Error(`World ${id} could not be restored.`)
      return restored
    })
  }

  /** For a world whose folder came back; null when there is nothing to restore. */
  restoreExternallyDeletedWorld(worldId: string, workspaceId: string, newName?: string): WorldRecord | null {
    return this.#core.write(() => {
      this.#core.requireExecutionWorkspace(workspaceId)
      const row = this.#core.repositories.worlds.findWorldStanding(worldId)
      if (row && row.workspaceId !== workspaceId) throw new Error('World belongs to another Workspace.')
      if (!row?.deletedAt) return null
      const { worlds } = this.#core.repositories
      const others = worlds.listWorlds().filter((world) => world.workspaceId === workspaceId)
      const name = newName ?? row.name
      if (findDuplicateName(others, name)) throw new Error(createDuplicateNameErrorMessage('world', name))
      const bindings = this.#readSavedBindings(worldId, workspaceId)
      this.#revive(worldId, name, row.status === 'archived' ? 'draft' : row.status)
      const world = worlds.requireWorld(worldId)
      this.#bindProjects(world, bindings, { includeArchived: true })
      return world
    })
  }

  /** Does nothing for a world that is not archived. */
  restoreArchivedWorld(worldId: string, newName?: string): void {
    const row = this.#core.repositories.worlds.findWorldStanding(worldId)
    if (row?.deletedAt && this.#core.accessibleWorkspaceIds().includes(row.workspaceId)) {
      this.restoreExternallyDeletedWorld(worldId, row.workspaceId, newName)
    }
  }

  #bindProjects(world: WorldRecord, bindings: readonly WorldProjectBinding[], options: { includeArchived: boolean }): void {
    const { projects } = this.#core.repositories
    const bound = projects.restoreWorldBindings(world, bindings, options)
    const waiting = bindWaitingProjects(this.#core, world.id, world.workspaceId)
    // The other devices know that those which waited belong to it. Sending them would bring back what is deleted there.
    for (const id of bound) if (!waiting.includes(id) && projects.get(id)) this.#core.enqueueProjectSync(id)
    if (bound.length + waiting.length > 0) this.#core.emitChange('projects', { worldId: world.id })
  }

  #readSavedBindings(worldId: string, workspaceId: string): WorldProjectBinding[] {
    const saved = this.#core.repositories.settings.getJson(savedBindingsKey(worldId))
    if (saved === null) return []
    if (!isRecord(saved) || saved.worldId !== worldId || saved.workspaceId !== workspaceId || !isBindingList(saved.bindings)) {
      throw new Error('Saved World project bindings are invalid or belong to another Workspace.')
    }
    return saved.bindings
  }

  #requireWorld(worldId: string): WorldRecord {
    const world = this.#core.repositories.worlds.getWorldRecord(worldId)
    if (!world) throw new Error('World was not found.')
    return world
  }

  #revive(worldId: string, name: string, status: string): void {
    this.#core.repositories.worlds.reviveWorld(worldId, name, status)
    this.#core.repositories.settings.delete(savedBindingsKey(worldId))
    announceWorldChange(this.#core, worldId)
  }
}

function savedBindingsKey(worldId: string): string {
  return `${externallyDeletedWorldBindingsSettingKey}:${worldId}`
}

export function isBindingList(value: unknown): value is WorldProjectBinding[] {
  const isTextOrNull = (id: unknown) => id === null || typeof id === 'string'
  const isBinding = (item: unknown) =>
    isRecord(item) && readString(item, 'id') !== undefined && [item.active_show_id, item.active_episode_id].every(isTextOrNull)
  return Array.isArray(value) && value.every(isBinding)
}
