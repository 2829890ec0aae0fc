import { join } from 'node:path'
import { canvasFileName, type ProjectManifest, readProjectManifest } from '../formats'
import { type DocumentFile, inspectDocumentFile } from '../mirror/document-files'
import { damagedFolderError } from '../mirror/entity-folders'
import { type EntityFolder, entityIdentity } from '../scanning/capture'
import type { FolderContext } from '../service/folder-context'

export interface ProjectFolder extends EntityFolder {
  manifest: ProjectManifest
  canvas: DocumentFile | undefined
}

/** Fails unless the folder is that of this project and has lost neither its manifest nor its canvas. */
export async function openProjectFolder(context: FolderContext, folder: EntityFolder, projectId: string): Promise<ProjectFolder> {
  const { directory, scope } = folder
  const [manifest, canvas] = await Promise.all([
    readProjectManifest(directory),
    inspectDocumentFile(join(directory, canvasFileName), context.writtenDocuments.get(entityIdentity('project', projectId))),
  ])
  const hasLostCanvas = !canvas && context.baseline.get(directory)?.entries.has(canvasFileName)
  if (manifest?.projectId !== projectId || manifest.workspaceId !== scope.workspace.id || hasLostCanvas) throw damagedFolderError(folder)
  return { ...folder, manifest, canvas }
}

export function isCanvasEditedOutside(context: FolderContext, { canvas, manifest }: ProjectFolder): boolean {
  const written = context.writtenDocuments.get(entityIdentity('project', manifest.projectId))
  return canvas !== undefined && canvas.hash !== manifest.canvasHash && canvas.hash !== written?.hash
}
