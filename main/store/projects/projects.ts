import { trimEntityName } from '#schema/entity-names'
import type { JsonRecord } from '#schema/record-reading'
import { isStorableProject, type LocalProject } from '#schema/records/project'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import type { WorldRecord } from '#schema/records/world'
import { dismissDraftsInTheWayOf } from './draft-rows'
import type { StoreCore } from '../store-core'
import type { StoreSettings } from '../store-settings'

/** The projects of the active account, from their creation to the recycle bin and back. */
export class Projects {
  readonly #core: StoreCore
  readonly #settings: StoreSettings

  constructor(core: StoreCore, settings: StoreSettings) {
    this.#core = core
    this.#settings = settings
  }

  listProjects(): LocalProject[] {
    return this.#core.repositories.projects.list()
  }

  createProject(name: string, workspaceId?: string): LocalProject {
    return this.#change(() => this.#core.repositories.projects.create(name, workspaceId))
  }

  createProjectFromWorld(name: string, worldId: string): LocalProject {
    return this.#change(() => {
      const { projects, worlds } = this.#core.repositories
      const project = projects.create(name, worlds.requireWorld(worldId).workspaceId)
      return projects.setActiveWorldId(project.id, worldId)
    }, worldId)
  }

  renameProject(projectId: string, name: string): LocalProject {
    return this.#change(() => this.#core.repositories.projects.rename(projectId, name))
  }

  touchProject(projectId: string): LocalProject {
    return this.#change(() => this.#core.repositories.projects.touch(projectId))
  }

  setProjectActiveWorldId(projectId: string, worldId: string | null): LocalProject {
    return this.#change(() => {
      if (worldId !== null) this.requireProjectWorldWorkspace(projectId, worldId)
      return this.#core.repositories.projects.setActiveWorldId(projectId, worldId)
    }, worldId)
  }

  /** Only content of one workspace may be joined. */
  requireProjectWorldWorkspace(projectId: string, worldId: string): { project: LocalProject; world: WorldRecord } {
    const project = this.#core.requireProject(projectId)
    const world = this.#core.repositories.worlds.requireWorld(worldId)
    if (project.workspaceId !== world.workspaceId) throw new Error('A Project and its World must belong to the same Workspace.')
    return { project, world }
  }

  /** The project disappears from every read and keeps all that belongs to it. */
  archiveProjectForRecycleBin(projectId: string): void {
    this.#core.write(() => {
      const { workspaceId } = this.#core.requireProject(projectId)
      this.#core.repositories.projects.archive(projectId)
      this.#announceRemoval(projectId, workspaceId)
    })
  }

  /** Takes the name and the other fields from the record; a document replaces the project's canvas. */
  restoreProjectFromRecycleBin(record: LocalProject, document: JsonRecord | null): LocalProject {
    return this.#change(() => {
      const { projects, canvasDocuments } = this.#core.repositories
      projects.restore({ ...record, name: trimEntityName(record.name) })
      if (document) {
        canvasDocuments.save(record.id, document)
        this.#core.emitChange('canvas', { projectId: record.id })
      }
      const restored = projects.get(record.id)
      if (!restored) throw new Error(`Project ${record.id} could not be restored.`)
      return restored
    })
  }

  /** For a project whose folder came back; null when there is nothing to restore. */
  restoreExternallyDeletedProject(projectId: string, workspaceId: string, newName?: string): LocalProject | null {
    this.#core.requireExecutionWorkspace(workspaceId)
    const row = this.#core.repositories.projects.getIncludingDeleted(projectId)
    if (row && row.workspaceId !== workspaceId) throw new Error('Project belongs to another Workspace.')
    if (!row?.deletedAt) return null
    const { deletedAt: _deletedAt, ...project } = row
    return this.restoreProjectFromRecycleBin({ ...project, name: newName ?? project.name }, null)
  }

  /** Removes a project for good, also out of the recycle bin. */
  deleteProject(projectId: string): void {
    this.#core.write(() => {
      const workspaceId = this.#core.repositories.projects.getIncludingDeleted(projectId)?.workspaceId
      if (!workspaceId || !this.#core.accessibleWorkspaceIds().includes(workspaceId)) throw new Error(`Project ${projectId} was not found.`)
      this.#core.blobReferences.removeAssistantInputReferences(projectId)
      this.#core.blobReferences.removeCanvasReferences(projectId, workspaceId, ['canvas_node', 'canvas_media_history'])
      dismissDraftsInTheWayOf(this.#core, projectId)
      this.#core.repositories.projects.deleteIncludingArchived(projectId)
      this.#announceRemoval(projectId, workspaceId)
    })
  }

  /** Takes over the projects that the interface kept in the browser before there was a store. */
  importLegacyProjects(records: readonly unknown[], activeProjectId: string | null): LocalProject[] {
    this.#core.write(() => {
      const projects = records.filter(isStorableProject)
      for (const { id, name, documentStorageKey, activeWorldId = null, createdAt, updatedAt } of projects) {
        const project = { id, name, documentStorageKey, activeWorldId, createdAt, updatedAt, workspaceId: LOCAL_SHARED_WORKSPACE_ID }
        this.#core.repositories.projects.upsert(project)
        this.#core.enqueueProjectSync(id)
      }
      if (projects.some(({ id }) => id === activeProjectId)) this.#settings.setActiveProjectId(activeProjectId)
      this.#core.emitChange('projects')
    })
    return this.listProjects()
  }

  #change(work: () => LocalProject, worldId?: string | null): LocalProject {
    return this.#core.write(() => {
      const project = work()
      this.#core.enqueueProjectSync(project.id)
      this.#core.emitChange('projects', { projectId: project.id, ...(worldId && { worldId }) })
      return project
    })
  }

  #announceRemoval(projectId: string, workspaceId: string): void {
    this.#core.enqueueSyncDeletion('project', projectId, workspaceId)
    this.#core.emitChange('projects', { projectId })
  }
}
