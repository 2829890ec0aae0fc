import type { CanvasChanges, CanvasChangesResult, CanvasNews } from '#schema/canvas/canvas-changes'
import type { CollectionCoverMedia } from '#schema/canvas/cover-media'
import type { OverwrittenWork, OwnReplacedWork } from '#schema/canvas/replaced-work/index'
import type { VideoAspectRatioId } from '#schema/production/shots/shot-generation-contract'
import type { JsonRecord } from '#schema/record-reading'
import type { CanvasSaveResult, VersionedCanvasDocument } from '#schema/records/canvas-document'
import type { CanvasMediaVersionInput, LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import type { LocalProject } from '#schema/records/project'
import type { Workspace } from '#schema/records/workspace'
import { pageMethod, request } from '../method'
import type { RecycleBinItem } from './workspace-folder'

export interface CanvasSaveOptions {
  /** False for a save that isn't the user's work: the project keeps its place in the list, and the cloud isn't told. */
  updateProjectModifiedAt?: boolean
  /** Of work that ends while the user is elsewhere: the project keeps its place in the list, but the cloud is told. */
  inBackground?: boolean
}

export interface ReplacedWorkKeeping {
  projectId: string
  /** For the recycle bin. */
  name: string
  work: OwnReplacedWork
}

/** What isn't known may be left out. */
export type NewCanvasMediaVersion = Pick<
  CanvasMediaVersionInput,
  'projectId' | 'windowId' | 'mediaKind' | 'blobHash' | 'source' | 'createdAt'
> &
  Partial<CanvasMediaVersionInput>

export const projects = {
  listProjects: request<() => Promise<LocalProject[]>>(),
  getStarterProjectId: request<() => Promise<string | null>>(),
  listWorkspaces: request<() => Promise<Workspace[]>>(),
  createProject: request<(name: string) => Promise<LocalProject>>(),
  createProjectFromWorld: request<(name: string, worldId: string) => Promise<LocalProject>>(),
  renameProject: request<(projectId: string, name: string) => Promise<LocalProject>>(),
  /** Moves the project to the top of the list. */
  touchProject: request<(projectId: string) => Promise<LocalProject>>(),
  deleteProject: request<(projectId: string) => Promise<RecycleBinItem>>(),
  setProjectActiveWorldId: request<(projectId: string, worldId?: string | null) => Promise<LocalProject>>(),
  /** Takes over what earlier versions kept in the browser. Answers all projects. */
  importLegacyProjects: request<(projects: unknown[], activeProjectId?: string | null) => Promise<LocalProject[]>>(),
  getActiveProjectId: request<() => Promise<string | null>>(),
  setActiveProjectId: request<(projectId?: string | null) => Promise<void>>(),

  /** The newest pictures and clips on its canvas, which stays in the main process. */
  getProjectCover: request<(projectId: string) => Promise<CollectionCoverMedia[]>>(),
  /** What its first storyboard begins with, as the user's latest film in another project has it. */
  getFormerFormat: request<(projectId: string) => Promise<VideoAspectRatioId | null>>(),
  getCanvasDocument: request<(projectId: string) => Promise<JsonRecord | null>>(),
  /** Where another device has replaced work on the canvas. Each is answered once, for its user to hear of it. */
  takeOverwrittenWork: request<(projectId: string) => Promise<OverwrittenWork[]>>(),
  getCanvasDocumentSnapshot: pageMethod<(projectId: string) => Promise<VersionedCanvasDocument | null>>(),
  /** 0 without a document. */
  getCanvasDocumentRevision: request<(projectId: string) => Promise<number>>(),
  /** For a page that has the document of that revision. Null when it has to read the whole one. */
  getCanvasNews: request<(projectId: string, revision: number) => Promise<CanvasNews | null>>(),
  saveCanvasDocument: request<(projectId: string, document: JsonRecord, options?: CanvasSaveOptions) => Promise<void>>(),
  /** Saves over the revision that the writer has seen, 0 for none. */
  saveCanvasDocumentIfRevision:
    request<
      (projectId: string, document: JsonRecord, expectedRevision: number, options?: CanvasSaveOptions) => Promise<CanvasSaveResult>
    >(),
  /** The same for a writer that has the document of that revision: only what is new travels, in both directions. */
  saveCanvasChanges:
    request<
      (projectId: string, changes: CanvasChanges, expectedRevision: number, options?: CanvasSaveOptions) => Promise<CanvasChangesResult>
    >(),
  /**
   * Saves a document together with whatever others have stored since `base`, the version that its writer started from; null
   * for none. Both may leave out the entities on which they agree. For a page that goes away, and can't try again with what is
   * stored by then. Answers what is stored afterwards.
   */
  mergeCanvasDocument:
    request<
      (projectId: string, document: JsonRecord, base: JsonRecord | null, options?: CanvasSaveOptions) => Promise<VersionedCanvasDocument>
    >(),

  /** Makes an item of the recycle bin of work that a step of the user's replaces, and answers its id. Restoring it puts it back into its node. */
  keepReplacedWork: request<(replaced: ReplacedWorkKeeping) => Promise<string>>(),

  /** Newest first. */
  listCanvasMediaVersions: request<(projectId: string, windowId: string) => Promise<LocalCanvasMediaVersion[]>>(),
  /** The caller saves the canvas that shows the version; of the next one too. */
  upsertCanvasMediaVersion: request<(version: NewCanvasMediaVersion) => Promise<LocalCanvasMediaVersion>>(),
  /** Adds to a node's history without changing what the node shows. */
  keepCanvasMediaVersion: request<(version: NewCanvasMediaVersion) => Promise<void>>(),
  activateCanvasMediaVersion:
    request<(selection: { projectId: string; windowId: string; versionId: string }) => Promise<LocalCanvasMediaVersion>>(),
}
