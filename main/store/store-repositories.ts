/*
 * Builds the store's repositories over one database connection and returns them as one object.
 * Several also get callbacks into `access`, so the question of which workspaces are open is
 * answered outside them. The exported type is taken from that object.
 */
import type { Database } from 'better-sqlite3'
import type { Workspace } from '#schema/records/workspace'
import {
  CanvasDocumentRepository,
  CanvasMediaVersionRepository,
  GenerationTaskRepository,
  LocalSettingsRepository,
  ProjectRepository,
  PulledRowRepository,
  ShotCreativeRepository,
  ShotRepository,
  SkillRuntimeRepository,
  SyncOperationRepository,
  SyncStateRepository,
  WorkspaceRepository,
  WorldAssetGenerationStateRepository,
  WorldRepository,
} from '../db'

interface Access {
  accessibleWorkspaceIds(): readonly string[]
  requireExecutionWorkspace(workspaceId: string): Workspace
  /**
   * Projects get only its id. Worlds get the whole workspace, and only when the request names
   * none; with an id they go through `requireExecutionWorkspace`.
   */
  creationWorkspace(): Workspace
}

/**
 * Inferred, so a repository added to the returned object shows up here by itself.
 */
export type StoreRepositories = ReturnType<typeof createRepositories>

/** Every repository over one connection. What they may see is asked of `access` at each call. */
export function createRepositories(db: Database, access: Access) {
  // Wrapped in a function, as the bare method would lose its `this` when passed on, and a list
  // read here would stay as it was at construction.
  const accessibleWorkspaceIds = () => access.accessibleWorkspaceIds()
  return {
    workspaces: new WorkspaceRepository(db),
    settings: new LocalSettingsRepository(db),
    projects: new ProjectRepository(db, accessibleWorkspaceIds, () => access.creationWorkspace().id),
    canvasDocuments: new CanvasDocumentRepository(db),
    canvasMediaVersions: new CanvasMediaVersionRepository(db, accessibleWorkspaceIds),
    worlds: new WorldRepository(db, accessibleWorkspaceIds, (workspaceId) =>
      workspaceId === undefined ? access.creationWorkspace() : access.requireExecutionWorkspace(workspaceId),
    ),
    worldAssetGenerationStates: new WorldAssetGenerationStateRepository(db),
    shots: new ShotRepository(db),
    shotCreative: new ShotCreativeRepository(db),
    generationTasks: new GenerationTaskRepository(db, accessibleWorkspaceIds),
    skillRuntime: new SkillRuntimeRepository(db, accessibleWorkspaceIds),
    syncOperations: new SyncOperationRepository(db),
    syncState: new SyncStateRepository(db),
    pulledRows: new PulledRowRepository(db),
  }
}
