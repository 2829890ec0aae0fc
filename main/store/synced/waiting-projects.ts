import type { StoreCore } from '../store-core'
import { type AwaitedWorld, withoutWorld } from './awaited-world'
import { changeLeftOut, readLeftOut } from './left-out'

/**
 * Takes a deleted world from its projects. It may come back on any device, so they go on naming it to the others, and get it back with
 * it. Answers their ids.
 */
export function releaseProjects(core: StoreCore, worldId: string, workspaceId: string): string[] {
  const { awaitedWorlds } = readLeftOut(core, workspaceId)
  const projectIds = core.repositories.projects.clearActiveWorldReferences(worldId)
  const nothing = { shows: [], episodes: [], draftAssets: [] }
  const waiting = projectIds.map((id): [string, AwaitedWorld] => [id, { ...nothing, ...awaitedWorlds[id], worldId }])
  changeLeftOut(core, workspaceId, { awaitedWorlds: Object.fromEntries(waiting) })
  return projectIds
}

/** For a world that has come, or come back. What was edited of its projects since stays. Answers the ids of those that waited. */
export function bindWaitingProjects(core: StoreCore, worldId: string, workspaceId: string): string[] {
  const { projects, pulledRows } = core.repositories
  const projectIds: string[] = []
  for (const [projectId, awaited] of Object.entries(readLeftOut(core, workspaceId).awaitedWorlds)) {
    const left = withoutWorld(awaited, worldId)
    if (left === awaited) continue
    const project = projects.getIncludingDeleted(projectId)
    if (project && awaited.worldId === worldId) projects.upsert({ ...project, activeWorldId: project.activeWorldId ?? worldId })
    if (project) pulledRows.joinWithWorld(worldId, awaited)
    if (awaited.worldId === worldId) projectIds.push(projectId)
    changeLeftOut(core, workspaceId, { awaitedWorlds: { [projectId]: left } })
  }
  return projectIds
}
