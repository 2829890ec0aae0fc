/*
 * Moves a project, its canvas and optionally its active world in and out of the browser as one
 * JSON file. An import takes two calls: the selection reads the file, keeps it in memory under a
 * selection id and reports conflicts, then the import takes that id with the modes for project and
 * world. The import checks the conflicts again, prepares everything in memory and writes world
 * state, canvas, project list and active id as one group that is rolled back on failure. An export
 * gathers the same three parts and offers them as a download, with media listed by hash only.
 */
import type { ExportedProjectPackage } from '#bridge/local-store/packages'
import { createId } from '#schema/canvas/create-id'
import { createUniqueCopyName, createUniqueNumberedEntityName } from '#schema/copy-names'
import { packageExportFileName } from '#schema/package-file-name'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import { type ArrivingProject, isLocalProject, type LocalProject, PROJECT_DOCUMENT_STORAGE_PREFIX } from '#schema/records/project'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import type { WorldBundle } from '#schema/records/world'
import { collectBlobHashesFromJsonValue, rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import { collectBundleBlobHashes } from '#schema/worlds/world-bundle-contents'
import type { ContentStore } from '../local-store'
import { downloadBrowserJson, pickBrowserJson } from './json-files'
import { browserProjectStorageKeys, readLegacyLocalProjects, writeLegacyActiveProjectId, writeLegacyLocalProjects } from './project-list'
import { storedCanvasOf } from './projects'
import { readWorldBundle } from '#schema/worlds/read-world-bundle'
import { storeTogether } from './stored-value'
import { now } from './timestamps'
import { addArrivingWorld, listMissingBlobs } from './world-packages'
import { readBrowserWorldState, storedWorldState } from './world-state'

interface ProjectPackage {
  project: ArrivingProject
  canvas: JsonRecord | null
  embeddedWorld: WorldBundle | null
}

interface Conflicts {
  projectConflict: boolean
  worldConflict: boolean
}

/**
 * Selections live in the page's memory, so a reload drops them. An entry goes when it is
 * discarded, imported, or found outdated by a change in conflicts.
 */
const pendingProjectPackageImports = new Map<string, ProjectPackage & Conflicts>()

export const projectPackages = {
  async selectProjectPackage() {
    const file = await pickBrowserJson('tovanproject')
    if (file === undefined) return null
    const selected = readProjectPackage(file)
    const conflicts = findConflicts(selected)
    const selectionId = createId('project-package-import')
    // The conflicts are kept as the user was shown them, so that the import can compare them with
    // the state at that later time.
    pendingProjectPackageImports.set(selectionId, { ...selected, ...conflicts })
    const { project, embeddedWorld } = selected
    const embeddedWorldId = embeddedWorld?.world.id ?? null
    return { selectionId, sourceProjectId: project.id, projectName: project.name, embeddedWorldId, ...conflicts }
  },

  async discardProjectPackageImportSelection(selectionId) {
    pendingProjectPackageImports.delete(selectionId)
  },

  async importProjectPackage(selectionId, modes) {
    const selected = pendingProjectPackageImports.get(selectionId)
    if (!selected) throw new Error('Project package import selection is no longer available.')
    const { project: source, canvas, embeddedWorld, ...seen } = selected
    // The stored projects and worlds may have changed since the selection. If a project with this
    // id was absent then and exists now, `projectConflict` goes from false to true, and a replace
    // that the user never agreed to is refused.
    const conflicts = findConflicts(selected)
    if (conflicts.projectConflict !== seen.projectConflict || conflicts.worldConflict !== seen.worldConflict) {
      pendingProjectPackageImports.delete(selectionId)
      throw new Error('Project package or local conflicts changed. Select the file again.')
    }
    // Anything other than 'duplicate', a missing mode included, counts as 'replace'.
    const projectImportMode = modes?.projectMode === 'duplicate' ? 'duplicate' : 'replace'
    const worldImportMode = modes?.worldMode ?? 'replace'
    const state = readBrowserWorldState()
    // This changes `state` in memory only; nothing is stored before `storeTogether` runs. Without
    // an embedded world, `arrived` is null and the world state isn't written.
    const arrived = embeddedWorld && addArrivingWorld(state, embeddedWorld, worldImportMode)
    const listed = readLegacyLocalProjects()
    // The later fields complete what the two helpers return. An arrived world becomes the active
    // one under its new id if it was duplicated; otherwise the id from the package stays, whether
    // or not such a world is stored here.
    const project: LocalProject = {
      ...(projectImportMode === 'duplicate' ? copyOf(source, listed) : renamed(source, listed)),
      workspaceId: LOCAL_SHARED_WORKSPACE_ID,
      activeWorldId: arrived?.bundle.world.id ?? source.activeWorldId ?? null,
    }
    // The canvas key follows from the project's final id, so a duplicate gets its own entry and
    // leaves the canvas of the original alone.
    const storedCanvas = storedCanvasOf(project)
    const { projects: listKey, activeProject } = browserProjectStorageKeys
    // The keys must cover each entry that the callback writes, since only these are put back when
    // a write throws.
    storeTogether([storedWorldState.key, storedCanvas.key, listKey, activeProject], () => {
      if (arrived) storedWorldState.set(state)
      // In a copy of the world, everything that the canvas shows of it has another id.
      if (canvas) storedCanvas.set(arrived ? rewriteJsonValue(canvas, arrived.ids) : canvas)
      // Filtering by id takes out the entry that a replace supersedes. For a duplicate, whose id
      // is new, it removes nothing.
      writeLegacyLocalProjects([project, ...listed.filter(({ id }) => id !== project.id)])
      writeLegacyActiveProjectId(project.id)
    })
    // The selection goes only after the writes succeeded, so an import that failed for lack of
    // space can be tried again with the same id.
    pendingProjectPackageImports.delete(selectionId)
    return {
      projectId: project.id,
      projectName: project.name,
      importedBlobCount: 0,
      missingBlobHashes: listBlobHashes(canvas, arrived?.bundle),
      embeddedWorldId: embeddedWorld?.world.id ?? null,
      importedWorldId: arrived?.bundle.world.id ?? null,
      projectImportMode,
      worldImportMode: arrived ? worldImportMode : null,
      sourceProjectId: source.id,
    }
  },
} satisfies Partial<ContentStore>

export function exportBrowserProjectPackage(
  project: LocalProject,
  canvas: JsonRecord | null,
  { embedWorld = true }: { embedWorld?: boolean },
): ExportedProjectPackage {
  const { id: projectId, name: projectName, activeWorldId } = project
  // The search is skipped when `embedWorld` is false, and finds nothing when the project has no
  // active world or that world isn't stored; `|| null` turns each of these cases into null.
  const embeddedWorld = (embedWorld && readBrowserWorldState().bundles.find(({ world }) => world.id === activeWorldId)) || null
  const embeddedWorldId = embeddedWorld?.world.id ?? null
  const missingBlobHashes = listBlobHashes(canvas, embeddedWorld)
  const filePath = packageExportFileName(projectName, 'project')
  const manifest = { schemaVersion: 1, packageType: 'project', projectId, projectName, activeWorldId, embeddedWorldId, createdAt: now() }
  const blobs = listMissingBlobs(missingBlobHashes)
  downloadBrowserJson(filePath, { manifest: { ...manifest, blobs }, project, canvas, embeddedWorld })
  return { projectId, filePath, includedBlobCount: 0, missingBlobHashes, embeddedWorldId }
}

function readProjectPackage(file: unknown): ProjectPackage {
  if (isRecord(file) && isLocalProject(file.project)) {
    const { project, canvas = null } = file
    // Null means that the package has no world and is fine; undefined means that it has one that
    // can't be read, and the whole package is rejected.
    const embeddedWorld = file.embeddedWorld ? readWorldBundle(file.embeddedWorld) : null
    if (embeddedWorld !== undefined && (canvas === null || isRecord(canvas))) return { project, canvas, embeddedWorld }
  }
  throw new Error('Invalid .tovanproject package.')
}

function findConflicts({ project, embeddedWorld }: ProjectPackage): Conflicts {
  return {
    projectConflict: readLegacyLocalProjects().some(({ id }) => id === project.id),
    worldConflict: readBrowserWorldState().bundles.some(({ world }) => world.id === embeddedWorld?.world.id),
  }
}

/**
 * Only the name is taken from the source. The id comes first because the canvas key is built from
 * it, and one timestamp serves both dates so that they are equal.
 */
function copyOf({ name }: ArrivingProject, listed: readonly LocalProject[]) {
  const id = createId('project')
  const createdAt = now()
  const documentStorageKey = PROJECT_DOCUMENT_STORAGE_PREFIX + id
  return { id, name: createUniqueCopyName(name, listed), documentStorageKey, createdAt, updatedAt: createdAt }
}

/**
 * Keeps the id and creation date, so this project takes the place of a listed one with the same
 * id. The id goes along with the name so that this entry can be told from the others that hold
 * names.
 */
function renamed({ id, name, createdAt }: ArrivingProject, listed: readonly LocalProject[]) {
  const documentStorageKey = PROJECT_DOCUMENT_STORAGE_PREFIX + id
  return { id, name: createUniqueNumberedEntityName(name, listed, id), documentStorageKey, createdAt, updatedAt: now() }
}

function listBlobHashes(canvas: JsonRecord | null, world: WorldBundle | null | undefined): string[] {
  // The set lists a hash once even if both sides use it: a and b from the canvas with b and c from
  // the world give a, b, c.
  return [...new Set([...collectBlobHashesFromJsonValue(canvas), ...(world ? collectBundleBlobHashes(world) : [])])]
}
