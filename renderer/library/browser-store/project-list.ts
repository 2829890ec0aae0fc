/*
 * Keeps the list of projects and the id of the active one in localStorage. Reads prefer the
 * current key and fall back to the legacy one, while writes go to the current key alone, which
 * from then on hides what the legacy key holds. The list passes through `parseProjects` on each
 * read, so callers get checked, completed and sorted records, and they change it by writing back a
 * whole list.
 */
import { isLocalProject, type LocalProject } from '#schema/records/project'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import { StoredValue } from './stored-value'
import { latestFirst } from './timestamps'
import { readString } from '#schema/record-reading'

export const browserProjectStorageKeys = {
  projects: 'tovan-studio-projects:v1',
  legacyProjects: 'tovan-tv-projects:v1',
  activeProject: 'tovan-studio-active-project:v1',
  legacyActiveProject: 'tovan-tv-active-project:v1',
}

const storedProjects = new StoredValue(browserProjectStorageKeys.projects, parseProjects, browserProjectStorageKeys.legacyProjects)

/** The projects that this page, or one before there was a store, has kept in the browser. The latest change comes first. */
export function readLegacyLocalProjects(): LocalProject[] {
  return storedProjects.get() ?? []
}

export function writeLegacyLocalProjects(projects: readonly LocalProject[]): void {
  storedProjects.set([...projects])
}

export function readLegacyActiveProjectId(): string | null {
  const { activeProject, legacyActiveProject } = browserProjectStorageKeys
  return localStorage.getItem(activeProject) ?? localStorage.getItem(legacyActiveProject)
}

export function writeLegacyActiveProjectId(projectId: string | null): void {
  const { activeProject, legacyActiveProject } = browserProjectStorageKeys
  // Null has to remove both keys: with only the current one gone, the next read would fall back to
  // the legacy id.
  if (projectId !== null) localStorage.setItem(activeProject, projectId)
  else for (const key of [activeProject, legacyActiveProject]) localStorage.removeItem(key)
}

/** The canvases stay. */
export function clearLegacyProjectState(): void {
  storedProjects.clear()
  writeLegacyActiveProjectId(null)
}

function parseProjects(value: unknown): LocalProject[] | undefined {
  // Undefined marks the text as unreadable, so the next `set` first moves it to a separate key. An
  // empty array is a valid list.
  if (!Array.isArray(value)) return undefined
  return value
    .filter(isLocalProject)
    .map((project) => ({
      ...project,
      workspaceId: readString(project, 'workspaceId') || LOCAL_SHARED_WORKSPACE_ID,
      activeWorldId: project.activeWorldId ?? null,
    }))
    .sort(latestFirst)
}
