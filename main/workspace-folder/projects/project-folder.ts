import { join } from 'node:path'
import type { LocalStore } from '../../store'
import { canvasFileName, type ProjectManifest, readProjectManifest } from '../formats'
import { type DocumentFile, inspectDocumentFile } from '../mirror/document-files'
import { damagedFolderError, restoreManifest } from '../mirror/entity-folders'
import { hasStamp } from '../mirror/indexed-files'
import { withOwnStamps } from '../mirror/own-stamps'
import { type EntityFolder, entityIdentity } from '../scanning/capture'
import type { FolderContext, WrittenDocument } from '../service/folder-context'
import { compareCanvases } from './canvas-history'

export interface ProjectFolder extends EntityFolder {
  manifest: ProjectManifest
  canvas: DocumentFile | undefined
}

/** Fails unless the folder is that of this project. What it has lost of its documents is written again. */
export async function openProjectFolder(context: FolderContext, folder: EntityFolder, projectId: string): Promise<ProjectFolder> {
  const { directory, scope } = folder
  await restoreManifest(context, folder, projectId)
  const [manifest, canvas] = await Promise.all([
    readProjectManifest(directory),
    inspectDocumentFile(join(directory, canvasFileName), context.writtenDocuments.get(entityIdentity('project', projectId))),
  ])
  if (manifest?.projectId !== projectId || manifest.workspaceId !== scope.workspace.id) throw damagedFolderError(folder)
  const assets = withOwnStamps(context, directory, manifest.assets)
  return { ...folder, manifest: { ...manifest, assets }, canvas }
}

export function isCanvasEditedOutside(context: FolderContext, folder: ProjectFolder): boolean {
  const { canvas, manifest } = folder
  const written = context.writtenDocuments.get(entityIdentity('project', manifest.projectId))
  if (!canvas || canvas.hash === written?.hash) return false
  if (canvas.hash === manifest.canvasHash) return isContinuedElsewhere(context, folder)
  // Killed before it wrote the manifest, the studio finds its own canvas there, and may have stored later edits and runs.
  return !(canvas.hash in (context.store.workspaces.getWrittenFiles(manifest.projectId) ?? {}))
}

/**
 * Whether another computer that shares the folder has gone on with the project, and written canvas and manifest. The copy from a
 * backup has an older manifest. Manifests of earlier versions don't say what their canvases go back to: whoever writes one makes it later
 * than the one before it, whatever the clocks say.
 */
export function isContinuedElsewhere(context: FolderContext, folder: ProjectFolder): boolean {
  const { store, baseline, writtenDocuments } = context
  const { canvas, manifest, directory } = folder
  const { projectId, canvasHash, updatedAt } = manifest
  if (canvas?.hash !== canvasHash) return false
  const relation = compareCanvases(context, manifest)
  if (relation) return relation === 'continued' || relation === 'apart'
  if (updatedAt < store.requireProject(projectId).updatedAt) return false
  const written = writtenDocuments.get(entityIdentity('project', projectId))
  if (written) return written.hash !== canvas.hash
  const known = baseline.get(directory)?.entries.get(canvasFileName)
  // The studio's own last write before it was killed is in no baseline either.
  return known !== undefined && !hasStamp(canvas, known) && isForeign(store, projectId, canvas)
}

/** A cloud drive may bring the manifest of another computer before the canvas that it names. */
export function isCanvasAwaited(context: FolderContext, { canvas, manifest }: ProjectFolder): boolean {
  return canvas?.hash !== manifest.canvasHash && ['continued', 'apart'].includes(compareCanvases(context, manifest) ?? '')
}

/** Whether the file holds something else than the studio had there last before it was closed. */
export function isForeign(store: LocalStore, projectId: string, canvas: WrittenDocument): boolean {
  const own = store.workspaces.getWrittenFiles(projectId)
  if (own) return !(canvas.hash in own)
  // An earlier version has noted nothing.
  const savedAt = store.repositories.canvasDocuments.getVersion(projectId)?.updatedAt
  return savedAt !== undefined && canvas.modifiedAtMs > Date.parse(savedAt)
}
