/*
 * Takes a project out of an unpacked package into the local store, as a copy under a new id or in
 * place of the project with its own id. The workspace is settled first, because the blobs, the
 * world, the project row and the canvas are all tied to it. The world goes in before the project,
 * which needs its stored id, and its id replacements are then applied to the canvas and the media
 * history. Sync and change notices come last, when the rows they speak of are written.
 */
import { randomUUID } from 'node:crypto'
import type { PackageImportMode } from '#bridge/local-store/packages'
import { replaceCanvasWork } from '#schema/canvas/replaced-work/index'
import { createUniqueCopyName, createUniqueNumberedEntityName } from '#schema/copy-names'
import type { JsonRecord } from '#schema/record-reading'
import { type ArrivingProject, type LocalProject, PROJECT_DOCUMENT_STORAGE_PREFIX } from '#schema/records/project'
import { type IdMap, rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import type { CanvasMediaVersions } from '../canvas/canvas-media-versions'
import type { StoreCore } from '../store-core'
import { storeWorldBundle } from '../worlds/world-bundles'
import { type ArrivingProjectContents, readMediaVersions } from './project-contents'
import { listProductionIds, withoutForeignProductionReferences } from './production-references'
import { planWorldImport, resolvePackageImportMode } from './world-import'

export interface ProjectImportOptions {
  projectMode?: PackageImportMode
  worldMode?: PackageImportMode
}

export interface StoredProject {
  project: LocalProject
  projectImportMode: 'duplicate' | 'replace'
  /**
   * Null when the package brought no world, even if the project stays bound to one that is already
   * here.
   */
  importedWorldId: string | null
  worldImportMode: PackageImportMode | null
  removedAssetCount?: number
}

/** Runs inside a write. `register` makes the package's blobs readable in the workspace that the project belongs to. */
export function storeArrivingProject(
  core: StoreCore,
  history: CanvasMediaVersions,
  { project: source, canvas, mediaVersions, world }: ArrivingProjectContents,
  { projectMode, worldMode }: ProjectImportOptions,
  register: (workspaceId: string) => void,
): StoredProject {
  const { projects, worlds } = core.repositories
  const isCopy = resolvePackageImportMode(core, 'projects', source.id, projectMode) === 'duplicate'
  // One in the recycle bin comes back to the workspace that it was deleted from.
  const replaced = isCopy ? null : projects.getIncludingDeleted(source.id)
  const arrivingWorld = world && planWorldImport(core, world, worldMode, replaced?.workspaceId)
  // Looked up before the package's world is stored, so this is the world as the store knew it
  // before the import.
  const boundWorld = source.activeWorldId ? worlds.getWorldRecord(source.activeWorldId) : null
  // A replaced project keeps its workspace. Otherwise the arriving world decides, then the local
  // world that the project names, and last the workspace for new things.
  const workspaceId = replaced?.workspaceId ?? (arrivingWorld ?? boundWorld)?.workspaceId ?? core.creationWorkspace().id
  // Has to precede the canvas: storeCanvas binds just those history blobs that findAccessibleBlobs
  // reports as readable.
  register(workspaceId)
  const storedWorld = arrivingWorld && storeWorldBundle(core, arrivingWorld.bundle, workspaceId, 'package').world
  const isWorldElsewhere = boundWorld !== null && boundWorld.workspaceId !== workspaceId
  // A world from the package wins. Without one, a project bound to W loses the binding if W is
  // here in another workspace, but keeps the id if W has no record here at all.
  const activeWorldId = storedWorld?.id ?? (isWorldElsewhere ? null : (source.activeWorldId ?? null))
  const project = { ...(isCopy ? copyOf(core, source) : renamed(core, source)), workspaceId, activeWorldId }
  // A copy has a fresh id that no row can have, so it takes the restore branch, as does a project
  // that get doesn't find.
  if (projects.get(project.id)) projects.upsert(project)
  else projects.restore(project)
  // Without a canvas in the package, the stored canvas stays as it is and the package's media
  // versions are passed over.
  if (canvas) storeCanvas(core, history, project, canvas, mediaVersions, arrivingWorld?.replacements)
  core.enqueueProjectSync(project.id)
  core.emitChange('projects', { projectId: project.id })
  return {
    project,
    projectImportMode: isCopy ? 'duplicate' : 'replace',
    importedWorldId: storedWorld?.id ?? null,
    worldImportMode: arrivingWorld?.mode ?? null,
    removedAssetCount: arrivingWorld?.removedAssetCount,
  }
}

/**
 * Takes over just the name. The storage key is built from the new id, so that the copy doesn't
 * share a document with its source.
 */
function copyOf(core: StoreCore, { name }: ArrivingProject): Omit<LocalProject, 'workspaceId' | 'activeWorldId'> {
  const id = randomUUID()
  const now = new Date().toISOString()
  return {
    id,
    name: createUniqueCopyName(name, core.repositories.projects.list()),
    documentStorageKey: PROJECT_DOCUMENT_STORAGE_PREFIX + id,
    createdAt: now,
    updatedAt: now,
  }
}

function renamed(core: StoreCore, { id, name, documentStorageKey, createdAt }: ArrivingProject) {
  // The project's own id goes along, since a replaced project may itself be in the list under this
  // very name.
  const uniqueName = createUniqueNumberedEntityName(name, core.repositories.projects.list(), id)
  return { id, name: uniqueName, documentStorageKey, createdAt, updatedAt: new Date().toISOString() }
}

/** The canvas and its media history belong together. What a replaced project has made since stays in the histories. */
function storeCanvas(
  core: StoreCore,
  history: CanvasMediaVersions,
  { id: projectId, workspaceId }: LocalProject,
  canvas: JsonRecord,
  mediaVersions: readonly unknown[],
  replacements: IdMap = new Map(),
): void {
  const { blobReferences, repositories } = core
  const ownIds = listProductionIds(core, projectId)
  // Ids are first changed to those of the stored world; then references to productions that this
  // project doesn't have are taken out. Canvas and snapshots both pass through here, so they keep
  // naming the same entities.
  const renew = <Value>(value: Value) => withoutForeignProductionReferences(rewriteJsonValue(value, replacements), (id) => ownIds.has(id))
  const replaced = repositories.canvasDocuments.get(projectId)
  const document = replaced ? replaceCanvasWork(replaced, renew(canvas), 'package') : renew(canvas)
  repositories.canvasDocuments.save(projectId, document)
  // Covers the whole project, so it must run before the arriving versions are written.
  repositories.canvasMediaVersions.clearCurrentOfProject(projectId)
  // A version can be chosen again, and then brings back the settings that it was made with.
  const versions = readMediaVersions(mediaVersions).map((version) => ({
    ...version,
    projectId,
    generationSnapshot: renew(version.generationSnapshot),
  }))
  for (const { blobHash } of versions) repositories.worlds.ensureAssetBlob({ blobHash })
  const ids = repositories.canvasMediaVersions.upsertAll(projectId, versions)
  const readable = blobReferences.findAccessibleBlobs(versions.map(({ blobHash }) => blobHash))
  // Ids are matched by position, so the list is built in full and filtered afterwards. With ids 7,
  // 8, 9 and an unreadable second blob, the third version still gets 9; filtering first would give
  // it 8.
  const shown = versions.map(({ blobHash, createdAt }, place) => ({ blobHash, createdAt, referenceId: `${projectId}:${ids[place]}` }))
  blobReferences.bindBlobsToWorkspace(
    workspaceId,
    'canvas_media_history',
    shown.filter(({ blobHash }) => readable.has(blobHash)),
  )
  // Asks the package's raw list, not the parsed one: only a package that brought no history at all
  // has it derived from the document.
  if (mediaVersions.length === 0) history.seedCanvasMediaVersionsFromDocument(projectId, document)
  core.emitChange('canvas', { projectId })
  core.emitChange('media_versions', { projectId })
}
