import type { LocalProject } from '#schema/records/project'
import { localStore, storeRequest } from '../local-store'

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
  if (!store) throw new Error('Content needs the desktop app.')
  const [projects, activeProjectId, starterProjectId] = await Promise.all([
    store.listProjects(),
    store.getActiveProjectId(),
    store.getStarterProjectId(),
  ])
  const listed = (id: string | null) => (projects.some((project) => project.id === id) ? id : null)
  return { projects, activeProjectId: listed(activeProjectId), starterProjectId: listed(starterProjectId) }
}

export function renameStoredProject(project: ProjectId, name: string): Promise<LocalProject> {
  return renameProject(project.id, name)
}

/** Moves the project to the top of the list. */
export async function touchStoredProject(project: LocalProject): Promise<LocalProject> {
  return (await touchProject(project.id)) ?? project
}

export async function deleteStoredProject(project: ProjectId): Promise<void> {
  await deleteProject(project.id)
}

export function setStoredProjectActiveWorldId(project: ProjectId, worldId: string | null): Promise<LocalProject> {
  return setProjectActiveWorldId(project.id, worldId)
}
