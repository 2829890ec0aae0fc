import { createUniqueNumberedEntityName } from '#schema/copy-names'
import { findDuplicateName } from '#schema/entity-names'
import type { SyncRun } from './sync-run'

/** Two devices may have given two Worlds or projects one name before they heard of each other. Then the same one gets a number on all. */
export function giveOwnNames({ store: { worlds, projects }, workspace }: SyncRun): void {
  const kinds = [
    { all: worlds.listWorlds(), rename: (id: string, name: string) => worlds.updateWorld(id, { name }) },
    { all: projects.listProjects(), rename: (id: string, name: string) => projects.renameProject(id, name) },
  ]
  for (const { all, rename } of kinds) {
    const named: { id: string; name: string }[] = []
    const synced = all.filter(({ workspaceId }) => workspaceId === workspace.id)
    for (const { id, name } of synced.toSorted((one, other) => (one.id < other.id ? -1 : 1))) {
      const own = findDuplicateName(named, name) ? createUniqueNumberedEntityName(name, [...all, ...named], id) : name
      if (own !== name) rename(id, own)
      named.push({ id, name: own })
    }
  }
}
