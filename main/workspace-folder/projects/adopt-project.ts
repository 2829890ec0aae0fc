import { join } from 'node:path'
import { replaceCanvasWork } from '#schema/canvas/replaced-work/index'
import { isCanvasDocument } from '#schema/canvas/read-canvas-document'
import { isEqual } from '#schema/is-equal'
import { isRecord, type JsonRecord, toList } from '#schema/record-reading'
import { hasCanvasProjectContentChanged } from '#schema/records/canvas-document'
import { collectBlobHashesFromJsonValue } from '#schema/worlds/reference-rewriting'
import type { LocalStore } from '../../store'
import { withOwnGenerationOnly, withOwnRunsOnly } from '../../store/packages/executable-generation'
import {
  atomicWriteJson,
  canvasFileName,
  type ProjectManifest,
  projectManifestName,
  readJson,
  readMediaVersionList,
  readProjectManifest,
} from '../formats'
import { ARRIVAL_MS, assertArrived, awaitRest, isQuiet } from '../mirror/arrivals'
import { type DocumentFile, hashDocument, keepLosingVersion } from '../mirror/document-files'
import {
  createManifest,
  damagedFolderError,
  followEntityName,
  nameForAdoption,
  rememberPlace,
  restoreManifest,
  takeFolderName,
} from '../mirror/entity-folders'
import { createTurnLimit, hasStamp, stampOf } from '../mirror/indexed-files'
import { registerStoredMedia } from '../mirror/media-files'
import { rememberEntries } from '../mirror/own-stamps'
import { removeManifestCopies } from '../mirror/manifest-copies'
import type { AdoptedFolder, Adoption } from '../mirror/mirror-entity'
import {
  compareDocument,
  findCommonDocument,
  isKnownDocument,
  joinHistories,
  rememberAdopted,
  type SharedHistories,
  shareHistory,
} from '../mirror/shared-histories'
import { lstatOrNull, pathExists } from '../paths'
import { setDamagedFileAside } from '../paths/safe-move'
import { projectFromManifest } from '../recycle-bin'
import { captureEntityFolder, type EntityFolder, entityIdentity, isSameRecord } from '../scanning/capture'
import type { FolderContext } from '../service/folder-context'
import { adoptProjectFiles, listProjectFiles } from './adopt-files'
import { withoutStandIns } from './file-merge'
import { contentHashOf, listFileKinds, listNodes } from './node-content'
import { isCanvasEditedOutside, isContinuedElsewhere, isForeign, openProjectFolder, type ProjectFolder } from './project-folder'
import { followNodes } from './removed-nodes'
import { forgetReplacedEdits } from './taken-edits'
import { adoptVideoVersions } from './video-versions'
import { writeManifest, writeProjectFolder } from './write-project'

const INVALID_CANVAS = 'Invalid canvas document; original files were retained.'

/** Finds, brings back or makes the folder's project. The folder wins where it has changed, and the store everywhere else. */
export async function adoptProjectDirectory(context: FolderContext, found: EntityFolder, adoption: Adoption): Promise<AdoptedFolder> {
  const { store } = context
  const { projectId, isNew } = await identifyProject(context, found)
  rememberPlace(context, found, projectId)
  const named = await followEntityName(context, found, store.requireProject(projectId))
  let folder = await (isNew ? openProjectFolder(context, named, projectId) : followNodes(context, adoption.host, named, projectId))
  let files = await listProjectFiles(folder)
  const indexed = new Set(folder.manifest.assets.map(({ relativePath }) => relativePath))
  if (files.some(({ relativePath }) => !indexed.has(relativePath)) && (await adoption.takeBackFromRecycleBin())) {
    folder = await openProjectFolder(context, named, projectId)
    files = await listProjectFiles(folder)
  }

  // Also a project whose first adoption was broken off.
  const isNewToStore = isNew || (store.canvas.getCanvasDocumentRevision(projectId) === 0 && indexed.size > 0)
  const canvasHash = await adoptCanvas(context, folder, { folderWins: adoption.folderWins || isNewToStore, isNewToStore })
  const { assets, ...left } = await adoptProjectFiles(context, folder, files, { ...adoption, isNewToStore })
  if (isNewToStore) {
    adoption.newProjectIds.add(projectId)
    await store.sync.rememberArrival('project', projectId)
  }
  if (!left.readOn && adoption.newProjectIds.delete(projectId)) await adoptVideoVersions(context, folder.directory, projectId)
  const manifest = { ...folder.manifest, canvasHash, assets }
  if (isNewToStore || folder.histories.isTold) await shareHistory(context, folder)
  const mayBeArriving = canvasHash !== null && !isNewToStore && folder.histories.isShared && !hasOwnEdits(context, projectId)
  if (mayBeArriving && left.readOn) return { directory: folder.directory, ...left }
  if (folder.histories.isShared) await noteArrival(context, folder)
  const mustWait = folder.histories.isShared && !context.stopping && isQuiet(context, projectId)
  if (mayBeArriving && mustWait) {
    rememberEntries(context, folder.directory, assets)
    return { directory: folder.directory, ...left, isArriving: true }
  }
  if (folder.histories.isShared) await removeManifestCopies(folder)
  if (!isEqual(manifest, folder.manifest)) await writeManifest(context, folder.directory, manifest)
  // The canvas file is looked at again, since reading the other files can take a while.
  if (left.readOn) return { directory: folder.directory, ...left }
  const current = await followNodes(context, adoption.host, named, projectId)
  const isFinished = await writeProjectFolder(context, current, createTurnLimit())
  return {
    directory: folder.directory,
    ...left,
    ...(!isFinished && { readOn: async () => {} }),
    ...(mustWait && { isArriving: true }),
  }
}

/** For a folder that the project has left. Answers the hashes of the files there that are of its nodes. */
export async function adoptLeftProject(
  context: FolderContext,
  left: EntityFolder & { id: string },
  histories: SharedHistories,
): Promise<Set<string>> {
  const opened = await openProjectFolder(context, left, left.id)
  const folder = { ...opened, histories: joinHistories(opened.histories, histories) }
  if (!isKnownDocument(context, folder)) await adoptCanvas(context, folder, { folderWins: false, isNewToStore: false })
  const document = await folder.file?.read()
  const nodes = [isRecord(document) ? document : null, context.store.canvas.peekCanvasDocument(left.id)].flatMap(listNodes)
  const contents = nodes.flatMap((node) => listFileKinds(node).flatMap((kind) => contentHashOf(node, kind) ?? []))
  const listed = [...folder.manifest.assets, ...(await readMediaVersionList(folder.directory))]
  const own = isCanvasDocument(document) && folder.file ? [`sha256:${folder.file.hash}`] : []
  return new Set([...own, ...contents, ...listed.map(({ blobHash }) => blobHash)])
}

/** Whether the project was changed here since its folder was written, and not only by what lies there. */
function hasOwnEdits({ store, baseline, writtenDocuments }: FolderContext, projectId: string): boolean {
  const { updatedAt } = store.requireProject(projectId)
  const written = writtenDocuments.get(entityIdentity('project', projectId))
  if (!written) return baseline.isOlderThan(updatedAt)
  return written.editedAt !== updatedAt
}

/**
 * When the folder has changed by itself, a cloud drive may be bringing what another computer has done there, and would meet two versions of
 * whatever is written meanwhile.
 */
async function noteArrival({ baseline, quietUntil }: FolderContext, { directory, kind, id }: ProjectFolder): Promise<void> {
  const known = baseline.get(directory)
  if (!isSameRecord(await captureEntityFolder(directory, kind, known), known)) quietUntil.set(id, Date.now() + ARRIVAL_MS)
}

async function identifyProject(context: FolderContext, folder: EntityFolder): Promise<{ projectId: string; isNew: boolean }> {
  const { store, baseline } = context
  const { directory, scope } = folder
  const workspaceId = scope.workspace.id
  const known = baseline.get(directory)
  const knownId = known?.id
  if (knownId !== undefined) await restoreManifest(context, folder, knownId)
  const manifest = await readProjectManifest(directory)
  if (knownId !== undefined && manifest?.projectId !== knownId) throw damagedFolderError(folder)
  if (!manifest && (await pathExists(join(directory, projectManifestName))))
    throw new Error('Invalid project manifest; original files were retained.')
  if (manifest && manifest.workspaceId !== workspaceId) {
    throw new Error(`Workspace project belongs to a different partition; original files were retained: ${directory}`)
  }
  // The copy of a project whose own folder is gone now.
  if (manifest && known && knownId === undefined) {
    const [name, worldId] = [nameForAdoption(context, folder), findWorldOf(store, manifest)]
    const copy = worldId ? store.projects.createProjectFromWorld(name, worldId) : store.projects.createProject(name, workspaceId)
    await writeManifest(context, directory, { ...manifest, projectId: copy.id, name: copy.name })
    return { projectId: copy.id, isNew: true }
  }
  const live = manifest && store.repositories.projects.get(manifest.projectId)
  if (live) {
    takeFolderName(context, folder, known, live, manifest)
    return { projectId: live.id, isNew: false }
  }
  const canvasPath = join(directory, canvasFileName)
  const canvasFile = await lstatOrNull(canvasPath)
  const document = canvasFile ? await readJson(canvasPath) : undefined
  if (canvasFile && !isCanvasDocument(document)) {
    assertArrived(stampOf(canvasFile))
    throw new Error(INVALID_CANVAS)
  }
  if (manifest) return { projectId: manifest.projectId, isNew: bringBack(context, folder, manifest) }
  const project = store.projects.createProject(nameForAdoption(context, folder), workspaceId)
  await atomicWriteJson(join(directory, projectManifestName), createManifest('project', project))
  return { projectId: project.id, isNew: true }
}

/** Answers whether the store had no trace of the project. */
function bringBack(context: FolderContext, folder: EntityFolder, manifest: ProjectManifest): boolean {
  const { store } = context
  const { projectId, workspaceId } = manifest
  const name = nameForAdoption(context, folder, manifest.name, projectId)
  if (store.projects.restoreExternallyDeletedProject(projectId, workspaceId, name)) return false
  store.projects.restoreProjectFromRecycleBin(
    { ...projectFromManifest(manifest), name, activeWorldId: findWorldOf(store, { ...manifest, name }) },
    null,
  )
  return true
}

/** Older manifests name no world: theirs had the project's name. */
function findWorldOf(store: LocalStore, { workspaceId, activeWorldId, name }: ProjectManifest): string | null {
  const worlds = store.worlds.listWorlds().filter((world) => world.workspaceId === workspaceId)
  const [bound, another] = worlds.filter((world) => (activeWorldId === undefined ? world.name === name : world.id === activeWorldId))
  return bound && !another ? bound.id : null
}

/** Answers the hash of the canvas file that the store is in line with afterwards. */
async function adoptCanvas(
  context: FolderContext,
  folder: ProjectFolder,
  { folderWins, isNewToStore }: { folderWins: boolean; isNewToStore: boolean },
): Promise<string | null> {
  const { store } = context
  const { file: canvas, manifest, directory, scope } = folder
  const { projectId } = manifest
  if (!canvas) return null
  if (!folderWins && !isCanvasEditedOutside(context, folder)) {
    await keepForeignCanvas(context, folder, canvas)
    return canvas.hash
  }
  const document = await canvas.read()
  if (!isCanvasDocument(document)) {
    if (!store.canvas.peekCanvasDocument(projectId)) throw new Error(INVALID_CANVAS)
    assertArrived(canvas)
    // The store holds all of it, and writes it again.
    await setDamagedFileAside(join(directory, canvasFileName))
    return null
  }
  await registerStoredMedia(context, collectBlobHashesFromJsonValue(document), scope.workspace.id)
  const { document: stored = null, revision = 0 } = store.canvas.getCanvasDocumentSnapshot(projectId) ?? {}
  if (isEqual(stored, document)) {
    await rememberAdopted(context, folder, document)
    return canvas.hash
  }
  const relation = compareDocument(context, folder)
  const isByStudio = stored !== null && (await hashDocument(document)) === canvas.hash
  // A cloud drive may bring another computer's canvas before what tells of it.
  const isUntold = isByStudio && !relation && !folderWins && folder.histories.mayBeShared
  if (isUntold) awaitRest(context, directory)
  const isContinued = isUntold || isContinuedElsewhere(context, folder)
  const { updatedAt } = store.requireProject(projectId)
  const isEdited = context.writtenDocuments.get(entityIdentity('project', projectId))?.editedAt !== updatedAt
  const isAhead = () =>
    isContinued
      ? isAheadOfFolder(context, stored ?? {}, projectId)
      : hashDocument(stored ?? {}).then((hash) => hash !== manifest.canvasHash)
  const hasStoreChanged = stored && !folderWins && (isUntold || relation === 'apart' || (isEdited && (await isAhead())))
  if (hasStoreChanged && !isContinued && hasCanvasProjectContentChanged(stored, document))
    await keepLosingVersion(join(directory, canvasFileName), stored, 'studio')
  const settled = isByStudio || isContinued ? withOwnGenerationOnly(document, stored) : withoutForeignRuns(document, stored)
  // What another computer has gone on with replaces nothing. Where this one has gone on, too, the canvas has what both have made.
  const isUnited = isContinued && hasStoreChanged === true
  const common = isUnited ? await findCommonDocument(context, folder, document) : undefined
  const arriving = isUnited
    ? withoutStandIns(context.deps.uniteCanvases(common, settled, stored), manifest.assets)
    : stored && !isContinued
      ? replaceCanvasWork(stored, settled, 'folder')
      : settled
  const isSaved = store.write(() => {
    const { saved } = store.canvas.saveCanvasDocumentIfRevision(projectId, arriving, revision)
    // The time of the last edit, not of its arrival: what another computer has done since is later.
    if (saved && ((isContinued && !isUnited) || (isNewToStore && canvas.hash === manifest.canvasHash)))
      store.repositories.projects.upsert({ ...store.requireProject(projectId), updatedAt: manifest.updatedAt })
    return saved
  })
  // The user has gone on meanwhile.
  if (!isSaved) return adoptCanvas(context, folder, { folderWins, isNewToStore })
  forgetReplacedEdits(context, folder, stored, arriving)
  await rememberAdopted(context, folder, isUnited ? settled : (store.canvas.peekCanvasDocument(projectId) ?? arriving))
  if (isContinued && !folder.histories.isTold) await shareHistory(context, folder)
  const { hash, sizeBytes, modifiedAtMs, placedAtMs } = canvas
  // The folder has yet to get what was united.
  const editedAt = isUnited ? undefined : store.requireProject(projectId).updatedAt
  // Each computer keeps its own runs and calls off the other's, so the file isn't written again for them.
  const storedAs = isContinued && !isUnited ? await hashDocument(store.canvas.peekCanvasDocument(projectId) ?? arriving) : undefined
  context.writtenDocuments.set(entityIdentity('project', projectId), { hash, sizeBytes, modifiedAtMs, placedAtMs, storedAs, editedAt })
  // When the studio's own former canvas comes back now, somebody has taken the edit back.
  const texts = Object.entries(store.workspaces.getWrittenFiles(projectId) ?? {}).filter(([, nodeId]) => nodeId !== '')
  store.workspaces.setWrittenFiles(projectId, { ...Object.fromEntries(texts), [hash]: '', ...(storedAs && { [storedAs]: '' }) })
  return canvas.hash
}

/** Whether the folder never had what the store has. */
async function isAheadOfFolder({ store, baseline, writtenDocuments }: FolderContext, stored: JsonRecord, projectId: string) {
  const written = writtenDocuments.get(entityIdentity('project', projectId))
  const known = written ? [written.hash, written.storedAs] : Object.keys(store.workspaces.getWrittenFiles(projectId) ?? {})
  return known.length > 0 ? !known.includes(await hashDocument(stored)) : baseline.isOlderThan(store.requireProject(projectId).updatedAt)
}

/** A canvas that came with its manifest, as from a backup, looks unedited, and the store's will replace it. */
async function keepForeignCanvas(context: FolderContext, folder: ProjectFolder, canvas: DocumentFile): Promise<void> {
  const { directory, manifest } = folder
  const { projectId } = manifest
  const identity = entityIdentity('project', projectId)
  const written = context.writtenDocuments.get(identity)
  if (written?.hash === canvas.hash || hasStamp(canvas, context.baseline.get(directory)?.entries.get(canvasFileName))) return
  // Another computer tells of its next canvas before it writes it.
  if (compareDocument(context, folder) === 'earlier') awaitRest(context, directory)
  const document = written || isForeign(context.store, projectId, canvas) ? await canvas.read() : undefined
  if (isCanvasDocument(document) && hasCanvasProjectContentChanged(context.store.canvas.peekCanvasDocument(projectId), document)) {
    await keepLosingVersion(join(directory, canvasFileName), document, 'folder')
  }
  const { hash, sizeBytes, modifiedAtMs, placedAtMs } = canvas
  if (written) context.writtenDocuments.set(identity, { hash, sizeBytes, modifiedAtMs, placedAtMs })
}

/** A file may come from anywhere, and what waits to be generated in it would cost money. The store's own runs go on. */
function withoutForeignRuns(document: JsonRecord, stored: JsonRecord | null): JsonRecord {
  const own = new Map<unknown, JsonRecord>(listNodes(stored).map((node) => [node.id, node]))
  const settle = (node: JsonRecord) => (isEqual(node.data, own.get(node.id)?.data) ? node : withOwnRunsOnly(node, own.get(node.id)))
  return { ...document, windows: toList(document.windows).map((node) => (isRecord(node) ? settle(node) : node)) }
}
