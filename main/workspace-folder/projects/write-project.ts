import { join } from 'node:path'
import { createEmptyDocument } from '#schema/canvas/canvas-document'
import { isEqual } from '#schema/is-equal'
import { isCanvasDocument } from '#schema/canvas/read-canvas-document'
import type { JsonRecord } from '#schema/record-reading'
import { hasCanvasProjectContentChanged } from '#schema/records/canvas-document'
import { timestampAfter } from '../../db'
import {
  canvasFileName,
  classifyProjectFile,
  isMediaKind,
  type ProjectAsset,
  type ProjectManifest,
  projectManifestName,
  readProjectManifest,
  replaceFile,
  serializeJson,
} from '../formats'
import { keepLosingVersion, writeDocumentFile } from '../mirror/document-files'
import { followEntityName, nameInFolder, provideEntityFolder, takeNewerFolderName, withName } from '../mirror/entity-folders'
import { withSharedStamps } from '../mirror/own-stamps'
import { compareDocument, rememberWritten } from '../mirror/shared-histories'
import { entityIdentity } from '../scanning/capture'
import type { FolderContext } from '../service/folder-context'
import { contentHashOf, listFileKinds, listNodes } from './node-content'
import { writeNodeFiles } from './node-files'
import { isCanvasEditedOutside, openProjectFolder, type ProjectFolder } from './project-folder'
import { exportProjectVideoVersions } from './video-versions'

/** Store to folder. What was edited in the folder stays as it is, for the scan that will take it in. */
export async function reconcileProjectFromStore(context: FolderContext, projectId: string, canWait: () => boolean): Promise<void> {
  const folder = await provideProjectFolder(context, projectId)
  if (!folder) return
  // After the loss of its manifest, only a scan can tell whose the files are.
  if (folder.manifest.assets.length === 0 && hasKnownFiles(context, folder)) context.pending.noteChangeIn(folder.directory)
  else await writeProjectFolder(context, folder, canWait)
}

function hasKnownFiles({ baseline }: FolderContext, { directory }: ProjectFolder): boolean {
  return [...(baseline.get(directory)?.entries.keys() ?? [])].some((name) => classifyProjectFile(name) !== undefined)
}

/** Undefined for a project that belongs in no folder. */
async function provideProjectFolder(context: FolderContext, projectId: string): Promise<ProjectFolder | undefined> {
  const found = await provideEntityFolder(context, 'project', projectId)
  if (!found) return undefined
  const folder = await openProjectFolder(context, found, projectId)
  takeNewerFolderName(context, found, context.store.requireProject(projectId), folder.manifest)
  const project = context.store.requireProject(projectId)
  return project.name === folder.manifest.name ? folder : { ...folder, ...(await followEntityName(context, found, project)) }
}

/** Answers whether all is written, or some waits for another turn. */
export async function writeProjectFolder(context: FolderContext, folder: ProjectFolder, canWait: () => boolean): Promise<boolean> {
  const { projectId } = folder.manifest
  await context.store.canvas.readAhead(projectId)
  const stored = context.store.canvas.peekCanvasDocument(projectId)
  const document = stored ?? (folder.file ? undefined : createEmptyDocument('solo'))
  // The folder has a canvas that the store has yet to get.
  if (!document && folder.manifest.assets.length > 0) return true
  const { assets, isFinished } = await writeCanvas(context, folder, document, canWait)
  if (!isFinished || !stored) return isFinished
  return exportProjectVideoVersions(context, folder.directory, { projectId, document: stored, assets }, canWait)
}

/** All but the earlier versions of videos. Answers the entries of the new manifest. */
async function writeCanvas(
  context: FolderContext,
  folder: ProjectFolder,
  document: JsonRecord | undefined,
  canWait: () => boolean,
): Promise<{ assets: ProjectAsset[]; isFinished: boolean }> {
  const { directory, file: canvas } = folder
  const project = context.store.requireProject(folder.manifest.projectId)
  const { id, workspaceId, activeWorldId, updatedAt } = project
  const name = nameInFolder(context, folder, project, folder.manifest.name)
  const manifest = {
    ...withName(folder.manifest, name),
    ...{ workspaceId, activeWorldId, updatedAt: timestampAfter(folder.manifest.updatedAt, updatedAt) },
  }
  let isFinished = true
  if (document && !isCanvasEditedOutside(context, folder)) {
    await keepUnseenCanvas(context, folder, document)
    noteWriting(context, id, listUnwrittenTexts(document, folder.manifest.assets))
    ;({ assets: manifest.assets, isFinished } = await writeNodeFiles(context, folder, document, canWait))
    // Files without a canvas would be taken for what is left of a project.
    if (isFinished || !canvas) {
      manifest.canvasHash = await writeCanvasFile(context, folder, document, updatedAt)
    }
  }
  // Last, so that the next pass meets the same differences when this one is broken off.
  // An earlier time is no difference: two computers that share the folder would write theirs in turns.
  if (updatedAt > folder.manifest.updatedAt || !isEqual({ ...manifest, updatedAt: folder.manifest.updatedAt }, folder.manifest)) {
    await writeManifest(context, directory, manifest)
    const { storedAs } = context.writtenDocuments.get(entityIdentity('project', id)) ?? {}
    if (manifest.canvasHash)
      context.store.workspaces.setWrittenFiles(id, { [manifest.canvasHash]: '', ...(storedAs && { [storedAs]: '' }) })
  }
  return { assets: manifest.assets, isFinished }
}

/** Answers its hash. */
async function writeCanvasFile(context: FolderContext, folder: ProjectFolder, document: JsonRecord, editedAt: string): Promise<string> {
  const { directory, file: canvas, manifest } = folder
  const { projectId } = manifest
  const startedAt = performance.now()
  const written = await writeDocumentFile(join(directory, canvasFileName), document, canvas, async (hash) => {
    noteWriting(context, projectId, { [hash]: '' })
    await rememberWritten(context, folder, { hash, document })
  })
  await rememberWritten(context, folder, { hash: written.hash, document })
  const isNew = written.hash !== canvas?.hash
  context.pending.noteDocument(projectId, written.sizeBytes, isNew ? performance.now() - startedAt : undefined)
  context.writtenDocuments.set(entityIdentity('project', projectId), { ...written, editedAt })
  return written.hash
}

/** Before it happens: on a full drive, or after a kill, a file may be written and its entry not, and is the studio's own all the same. */
function noteWriting({ store }: FolderContext, projectId: string, files: Record<string, string>): void {
  if (Object.keys(files).length > 0)
    store.workspaces.setWrittenFiles(projectId, { ...store.workspaces.getWrittenFiles(projectId), ...files })
}

function listUnwrittenTexts(document: JsonRecord, assets: readonly ProjectAsset[]): Record<string, string> {
  const listed = new Set(assets.map(({ windowId, blobHash }) => windowId + blobHash))
  const texts = listNodes(document).flatMap((node) =>
    listFileKinds(node).flatMap((kind) => {
      const hash = isMediaKind(kind) ? undefined : contentHashOf(node, kind)
      return hash && !listed.has(node.id + hash) ? [[hash, node.id] as const] : []
    }),
  )
  return Object.fromEntries(texts)
}

/** Another computer that shares the folder has written it since the last scan, and this one a later edit. */
async function keepUnseenCanvas(context: FolderContext, folder: ProjectFolder, document: JsonRecord) {
  const { directory, manifest, file: canvas } = folder
  if (compareDocument(context, folder) === 'earlier') return
  const written = context.writtenDocuments.get(entityIdentity('project', manifest.projectId))
  const unseen = written && canvas && canvas.hash !== written.hash ? await canvas.read() : undefined
  if (isCanvasDocument(unseen) && hasCanvasProjectContentChanged(unseen, document))
    await keepLosingVersion(join(directory, canvasFileName), unseen, 'folder')
}

export async function writeManifest(context: FolderContext, directory: string, manifest: ProjectManifest): Promise<void> {
  const present = await readProjectManifest(directory)
  const shared = {
    ...manifest,
    assets: await withSharedStamps(context, { id: manifest.projectId, directory }, present?.assets, manifest.assets),
  }
  if (!isEqual(shared, present)) await replaceFile(join(directory, projectManifestName), serializeJson(shared))
}
