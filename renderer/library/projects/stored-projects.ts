import { createUniqueNumberedEntityName } from '#schema/copy-names'
import type { LocalProject } from '#schema/records/project'
import { clearLegacyProjectState, readLegacyActiveProjectId, readLegacyLocalProjects } from '../browser-store/project-list'
import { type LocalStore, localStore, storeRequest } from '../local-store'

export interface ProjectState {
  projects: LocalProject[]
  /** Both ids are those of listed projects. */
  activeProjectId: string | null
  starterProjectId: string | null
}

type ProjectId = Pick<LocalProject, 'id'>

/** The name must be free; the world, of the same workspace. */
export const createStoredProject = storeRequest('createProject')
export const createStoredProjectFromWorld = storeRequest('createProjectFromWorld')
export const setStoredActiveProjectId = storeRequest('setActiveProjectId')
const renameProject = storeRequest('renameProject')
const touchProject = storeRequest('touchProject')
const deleteProject = storeRequest('deleteProject')
const setProjectActiveWorldId = storeRequest('setProjectActiveWorldId')

export async function loadProjectState(): Promise<ProjectState> {
  const store = localStore()
  if (!store) return toProjectState(readLegacyLocalProjects(), readLegacyActiveProjectId(), null)
  await carryOverBrowserProjects(store)
  return toProjectState(...(await Promise.all([store.listProjects(), store.getActiveProjectId(), store.getStarterProjectId()])))
}

export function renameStoredProject(project: ProjectId, name: string): Promise<LocalProject> {
  return renameProject(project.id, name)
}

/** Moves the project to the top of the list. */
export async function touchStoredProject(project: LocalProject): Promise<LocalProject> {
  return (await touchProject(project.id)) ?? project
}

const deletedHere = new Set<string>()

/** Known before the store tells of it. */
export const wasDeletedHere = (projectId: string): boolean => deletedHere.has(projectId)

export async function deleteStoredProject({ id }: ProjectId): Promise<void> {
  deletedHere.add(id)
  try {
    await deleteProject(id)
  } catch (error) {
    deletedHere.delete(id)
    throw error
  }
}

export function setStoredProjectActiveWorldId(project: ProjectId, worldId: string | null): Promise<LocalProject> {
  return setProjectActiveWorldId(project.id, worldId)
}

function toProjectState(projects: LocalProject[], activeProjectId: string | null, starterProjectId: string | null): ProjectState {
  const listed = (id: string | null) => (projects.some((project) => project.id === id) ? id : null)
  return { projects, activeProjectId: listed(activeProjectId), starterProjectId: listed(starterProjectId) }
}

/** Before there was a store, the projects were in the browser. They stay there until the store has them. */
async function carryOverBrowserProjects(store: LocalStore): Promise<void> {
  const kept = readLegacyLocalProjects()
  if (kept.length === 0) return
  try {
    const stored = await store.listProjects()
    const listed = [...stored]
    for (const project of kept.filter(({ id }) => !stored.some((other) => other.id === id))) {
      listed.push({ ...project, name: createUniqueNumberedEntityName(project.name, listed) })
    }
    const missing = listed.slice(stored.length)
    // The user's present choice of a project counts for more than an old one.
    if (missing.length > 0) await store.importLegacyProjects(missing, stored.length === 0 ? readLegacyActiveProjectId() : null)
    clearLegacyProjectState()
  } catch (error) {
    // The library opens without them, and the next time it does this is tried again.
    console.warn('Projects of an earlier version could not be taken over.', error)
  }
}
