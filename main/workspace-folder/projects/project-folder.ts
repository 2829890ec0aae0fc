import { join } from 'node:path'
import type { LocalStore } from '../../store'
import { canvasFileName, type ProjectAsset, type ProjectManifest, readProjectManifest } from '../formats'
import { inspectDocumentFile } from '../mirror/document-files'
import { damagedFolderError, restoreManifest } from '../mirror/entity-folders'
import { hasStamp } from '../mirror/indexed-files'
import { withOwnStamps } from '../mirror/own-stamps'
import { pathExists } from '../paths'
import { type EntityFolder, entityIdentity } from '../scanning/capture'
import type { FolderContext, WrittenDocument } from '../service/folder-context'
import { compareDocument, readHistories, type SharedDocument } from '../mirror/shared-histories'

export interface ProjectFolder extends EntityFolder, SharedDocument {
  manifest: ProjectManifest
}

/** Fails unless the folder is that of this project. What it has lost of its documents is written again. */
export async function openProjectFolder(context: FolderContext, folder: EntityFolder, projectId: string): Promise<ProjectFolder> {
  const { directory, scope } = folder
  await restoreManifest(context, folder, projectId)
  const [manifest, file] = await Promise.all([
    readProjectManifest(directory),
    inspectDocumentFile(join(directory, canvasFileName), context.writtenDocuments.get(entityIdentity('project', projectId))),
  ])
  // After the canvas, which is written after them: another computer may be at it right now.
  const histories = await readHistories(context, directory, projectId)
  if (manifest?.projectId !== projectId || manifest.workspaceId !== scope.workspace.id) throw damagedFolderError(folder)
  const listed = withOwnStamps(context, { id: projectId, directory }, manifest.assets)
  const assets = histories.isShared ? [...listed, ...(await listUntold(context, directory, listed))] : listed
  return { ...folder, manifest: { ...manifest, assets }, id: projectId, file, histories }
}

/** By their paths, what this computer has listed or found there last. */
export function ownEntriesOf({ ownEntries }: FolderContext, directory: string): ReadonlyMap<string, ProjectAsset> {
  return (ownEntries.get(directory) ?? new Map()) as ReadonlyMap<string, ProjectAsset>
}

/**
 * When two computers write the manifest at the same time, a cloud drive keeps that of one, which knows nothing of the other's new files. A file
 * that is gone as well was taken away by the other, whose canvas tells what has become of its node.
 */
async function listUntold(context: FolderContext, directory: string, listed: readonly ProjectAsset[]): Promise<ProjectAsset[]> {
  const [paths, owners] = [
    new Set(listed.map(({ relativePath }) => relativePath)),
    new Set(listed.map(({ kind, windowId }) => kind + windowId)),
  ]
  const untold = [...ownEntriesOf(context, directory).values()].filter(
    ({ relativePath, kind, windowId }) => !paths.has(relativePath) && !owners.has(kind + windowId),
  )
  const isPresent = await Promise.all(untold.map(({ relativePath }) => pathExists(join(directory, relativePath))))
  return untold.filter((_, index) => isPresent[index])
}

export function isCanvasEditedOutside(context: FolderContext, folder: ProjectFolder): boolean {
  const { file: canvas, manifest } = folder
  const written = context.writtenDocuments.get(entityIdentity('project', manifest.projectId))
  if (!canvas || canvas.hash === written?.hash || compareDocument(context, folder) === 'same') return false
  if (isContinuedElsewhere(context, folder)) return true
  // The manifest of another computer may come before its history, and tells nothing of who has written the two.
  const isUntold = folder.histories.mayBeShared && compareDocument(context, folder) === undefined
  if (canvas.hash === manifest.canvasHash && !isUntold) return false
  // Killed before it wrote the manifest, the studio finds its own canvas there, and may have stored later edits and runs.
  return !(canvas.hash in (context.store.workspaces.getWrittenFiles(manifest.projectId) ?? {}))
}

/**
 * Whether another computer that shares the folder has gone on with the project. Until it tells what its canvas goes back to, it has at
 * least written the manifest, too. The copy from a backup has an older one: whoever writes a manifest makes it later than the one before
 * it, whatever the clocks say.
 */
export function isContinuedElsewhere(context: FolderContext, folder: ProjectFolder): boolean {
  const { store, baseline, writtenDocuments } = context
  const { file: canvas, manifest, directory } = folder
  const { projectId, canvasHash, updatedAt } = manifest
  const relation = compareDocument(context, folder)
  if (relation) return relation === 'continued' || relation === 'apart'
  if (canvas?.hash !== canvasHash || updatedAt < store.requireProject(projectId).updatedAt) return false
  const written = writtenDocuments.get(entityIdentity('project', projectId))
  if (written) return written.hash !== canvas?.hash
  const known = baseline.get(directory)?.entries.get(canvasFileName)
  // The studio's own last write before it was killed is in no baseline either.
  return canvas !== undefined && known !== undefined && !hasStamp(canvas, known) && isForeign(store, projectId, canvas)
}

/** Whether the file holds something else than the studio had there last before it was closed. */
export function isForeign(store: LocalStore, projectId: string, canvas: WrittenDocument): boolean {
  const own = store.workspaces.getWrittenFiles(projectId)
  if (own) return !(canvas.hash in own)
  // An earlier version has noted nothing.
  const savedAt = store.repositories.canvasDocuments.getVersion(projectId)?.updatedAt
  return savedAt !== undefined && canvas.modifiedAtMs > Date.parse(savedAt)
}
