/*
 * Creates, changes and deletes projects in the browser, and loads and saves their canvases. The
 * list holds the project records, while each canvas has a storage entry of its own, found through
 * the record's `documentStorageKey`; canvas calls therefore look up the project first. Changes to
 * a record go through `changeProject`, which reads the list, replaces one entry, stamps it and
 * writes the list back.
 */
import { createId } from '#schema/canvas/create-id'
import { getProjectPreviewImages } from '#schema/canvas/project-cover'
import { isRecord } from '#schema/record-reading'
import { type LocalProject, PROJECT_DOCUMENT_STORAGE_PREFIX } from '#schema/records/project'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import type { ContentStore } from '../local-store'
import { requireFreeName } from './free-name'
import { readLegacyActiveProjectId, readLegacyLocalProjects, writeLegacyActiveProjectId, writeLegacyLocalProjects } from './project-list'
import { StoredValue } from './stored-value'
import { now } from './timestamps'
import { readBrowserWorldState } from './world-state'

export const projects = {
  async createProject(name) {
    return createLocalProject(name, null)
  },

  async createProjectFromWorld(name, worldId) {
    // The project would otherwise point to a world that isn't in the local workspace. The check
    // comes before anything is created.
    const isThere = readBrowserWorldState().bundles.some(
      ({ world }) => world.id === worldId && world.workspaceId === LOCAL_SHARED_WORKSPACE_ID,
    )
    if (!isThere) throw new Error(`World ${worldId} was not found in the local Workspace.`)
    return createLocalProject(name, worldId)
  },

  async renameProject(projectId, name) {
    // The project's own id is passed along so that its present name isn't held against it.
    return changeProject(projectId, (listed) => ({ name: requireFreeName('project', listed, name, projectId) }))
  },

  async touchProject(projectId) {
    // An empty change still renews `updatedAt`, which brings the project to the front the next
    // time the list is read.
    return changeProject(projectId, () => ({}))
  },

  async setProjectActiveWorldId(projectId, worldId = null) {
    return changeProject(projectId, () => ({ activeWorldId: worldId }))
  },

  /** For good: a browser has no recycle bin. */
  async deleteProject(projectId) {
    const listed = readLegacyLocalProjects()
    // The record is needed after it has left the list, for the key of its canvas. An unknown id
    // throws here, before anything is removed.
    const project = requireProject(listed, projectId)
    writeLegacyLocalProjects(listed.filter(({ id }) => id !== projectId))
    storedCanvasOf(project).clear()
    // Another project that is active stays active.
    if (readLegacyActiveProjectId() === projectId) writeLegacyActiveProjectId(null)
  },

  async setActiveProjectId(projectId = null) {
    writeLegacyActiveProjectId(projectId)
  },

  async getCanvasDocument(projectId) {
    return readCanvas(projectId)
  },

  async getProjectCover(projectId) {
    return getProjectPreviewImages(readCanvas(projectId))
  },

  async saveCanvasDocument(projectId, document) {
    // A save for a project that is no longer listed does nothing, so one that arrives after a
    // deletion doesn't bring the canvas entry back.
    const project = readLegacyLocalProjects().find(({ id }) => id === projectId)
    if (project) storedCanvasOf(project).set(document)
  },
} satisfies Partial<ContentStore>

function readCanvas(projectId: string) {
  const project = readLegacyLocalProjects().find(({ id }) => id === projectId)
  // Null covers an unknown project, a canvas never saved and one that can't be read.
  return (project && storedCanvasOf(project).get()) ?? null
}

export function storedCanvasOf({ documentStorageKey }: LocalProject) {
  return new StoredValue(documentStorageKey, (value) => (isRecord(value) ? value : undefined))
}

function createLocalProject(name: string, activeWorldId: string | null): LocalProject {
  const listed = readLegacyLocalProjects()
  const id = createId('project')
  const createdAt = now()
  const project: LocalProject = {
    id,
    workspaceId: LOCAL_SHARED_WORKSPACE_ID,
    name: requireFreeName('project', listed, name),
    documentStorageKey: PROJECT_DOCUMENT_STORAGE_PREFIX + id,
    activeWorldId,
    createdAt,
    updatedAt: createdAt,
  }
  // The name has been settled by now, so a refused one leaves the list untouched.
  writeLegacyLocalProjects([project, ...listed])
  return project
}

function changeProject(projectId: string, change: (listed: readonly LocalProject[]) => Partial<LocalProject>): LocalProject {
  const listed = readLegacyLocalProjects()
  // `updatedAt` comes last so that a change can't override it. The callback gets the whole list
  // because a rename has to compare names.
  const project = { ...requireProject(listed, projectId), ...change(listed), updatedAt: now() }
  writeLegacyLocalProjects(listed.map((other) => (other.id === projectId ? project : other)))
  return project
}

function requireProject(listed: readonly LocalProject[], projectId: string): LocalProject {
  const project = listed.find(({ id }) => id === projectId)
  if (!project) throw new Error(`Project ${projectId} was not found.`)
  return project
}
