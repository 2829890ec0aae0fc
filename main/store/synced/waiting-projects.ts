import type { StoreCore } from '../store-core'
import { changeLeftOut, readLeftOut } from './left-out'

/**
 * Takes a deleted world from its projects. It may come back on any device, so they go on naming it to the others, and get it back with
 * it. Answers their ids.
 */
export function releaseProjects(core: StoreCore, worldId: string, workspaceId: string): string[] {
  const { awaitedWorlds } = readLeftOut(core, workspaceId)
  const projectIds = core.repositories.projects.clearActiveWorldReferences(worldId)
  const waiting = projectIds.map((id) => {
    const known = awaitedWorlds[id]
    return [id, known?.shows.length ? known : { worldId, shows: [], episodes: [], draftAssets: [] }] as const
  })
  changeLeftOut(core, workspaceId, { awaitedWorlds: Object.fromEntries(waiting) })
  return projectIds
}

/** For a world that has come, or come back. What was edited of its projects since stays. Answers the ids of those that waited. */
export function bindWaitingProjects(core: StoreCore, worldId: string, workspaceId: string): string[] {
  const { projects, pulledRows } = core.repositories
  const waiting = Object.entries(readLeftOut(core, workspaceId).awaitedWorlds).filter(([, awaited]) => awaited.worldId === worldId)
  for (const [projectId, awaited] of waiting) {
    const project = projects.getIncludingDeleted(projectId)
    if (!project) continue
    projects.upsert({ ...project, activeWorldId: project.activeWorldId ?? worldId })
    pulledRows.joinWithWorld(worldId, awaited)
  }
  const projectIds = waiting.map(([projectId]) => projectId)
  changeLeftOut(core, workspaceId, { awaitedWorlds: Object.fromEntries(projectIds.map((id) => [id, undefined])) })
  return projectIds
}
