import { answer, type Handlers } from '../../platform/bridge'
import type { LocalStore } from '../local-store'
import { optionalString, requireArray, requireString } from './argument-readers'
import {
  activateCanvasMediaVersionInput,
  mergeCanvasDocumentInput,
  saveCanvasChangesInput,
  saveCanvasDocumentIfRevisionInput,
  saveCanvasDocumentInput,
  upsertCanvasMediaVersionInput,
} from './project-inputs'
import { byId, byInput } from './request-forms'
import type { LocalWorkspaceService } from '../../workspace-folder'

export function projectRequests(store: LocalStore, folder: LocalWorkspaceService | undefined): Handlers<'localStore'> {
  const { projects, settings, mediaVersions } = store
  // With a folder, what disappears from the canvas moves to its recycle bin.
  const canvas = folder ?? store.canvas
  return {
    listProjects: () => projects.listProjects(),
    getStarterProjectId: () => store.starterProject.getStarterProjectId(),
    listWorkspaces: () => store.listWorkspaces(),
    createProject: byId('Project name', (name) => projects.createProject(name)),
    createProjectFromWorld: answer(
      (name, worldId) => [requireString(name, 'Project name'), requireString(worldId, 'World id')],
      (name, worldId) => projects.createProjectFromWorld(name, worldId),
    ),
    renameProject: answer(
      (projectId, name) => [requireString(projectId, 'Project id'), requireString(name, 'Project name')],
      (projectId, name) => (folder?.hasActiveFolder() ? folder : projects).renameProject(projectId, name),
    ),
    touchProject: byId('Project id', (projectId) => projects.touchProject(projectId)),
    deleteProject: byId('Project id', (projectId) => {
      if (folder) return folder.recycleBin.moveProjectToRecycleBin(projectId)
      projects.deleteProject(projectId)
      return null
    }),
    setProjectActiveWorldId: answer(
      (projectId, worldId) => [requireString(projectId, 'Project id'), optionalString(worldId, 'World id') ?? null],
      (projectId, worldId) => projects.setProjectActiveWorldId(projectId, worldId),
    ),
    importLegacyProjects: answer(
      (records, activeProjectId) => [
        requireArray(records, 'Projects must be an array.'),
        optionalString(activeProjectId, 'Active project id') ?? null,
      ],
      (records, activeProjectId) => projects.importLegacyProjects(records, activeProjectId),
    ),
    getActiveProjectId: () => settings.getActiveProjectId(),
    setActiveProjectId: byInput(
      (projectId) => optionalString(projectId, 'Project id') ?? null,
      (projectId) => settings.setActiveProjectId(projectId),
    ),

    getCanvasDocument: byId('Project id', (projectId) => store.canvas.getCanvasDocument(projectId)),
    getCanvasDocumentSnapshot: byId('Project id', (projectId) => store.canvas.getCanvasDocumentSnapshot(projectId)),
    getCanvasDocumentRevision: byId('Project id', (projectId) => store.canvas.getCanvasDocumentRevision(projectId)),
    saveCanvasDocument: answer(saveCanvasDocumentInput, (projectId, document, options) =>
      canvas.saveCanvasDocument(projectId, document, options),
    ),
    saveCanvasDocumentIfRevision: answer(saveCanvasDocumentIfRevisionInput, (projectId, document, expectedRevision, options) =>
      canvas.saveCanvasDocumentIfRevision(projectId, document, expectedRevision, options),
    ),
    saveCanvasChanges: answer(saveCanvasChangesInput, (projectId, changes, expectedRevision, options) =>
      store.canvas.saveCanvasChanges(projectId, changes, expectedRevision, options, (...save) =>
        canvas.saveCanvasDocumentIfRevision(...save),
      ),
    ),
    mergeCanvasDocument: answer(mergeCanvasDocumentInput, (projectId, document, base, options) =>
      canvas.mergeCanvasDocument(projectId, document, base, options),
    ),

    listCanvasMediaVersions: answer(
      (projectId, windowId) => [requireString(projectId, 'Project id'), requireString(windowId, 'Window id')],
      (projectId, windowId) => mediaVersions.listCanvasMediaVersions(projectId, windowId),
    ),
    upsertCanvasMediaVersion: byInput(upsertCanvasMediaVersionInput, (version) => {
      const store = async () => mediaVersions.upsertCanvasMediaVersion(version)
      return folder ? folder.runContentPersistence(store) : store()
    }),
    activateCanvasMediaVersion: byInput(activateCanvasMediaVersionInput, (selection) =>
      mediaVersions.activateCanvasMediaVersion(selection),
    ),
  }
}
