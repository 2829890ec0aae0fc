import { isCanvasDocument } from '#schema/canvas/read-canvas-document'
import { readProjectManifest } from '../formats'
import { moveCanvasNodesToRecycleBin, type RecycleBinHost } from '../recycle-bin'
import type { EntityFolder } from '../scanning/capture'
import type { FolderContext } from '../service/folder-context'
import { listNodes } from './node-content'
import { isCanvasEditedOutside, openProjectFolder } from './project-folder'

/**
 * Nodes that the store has lost without the recycle bin, as by the cloud sync, go there whole while the canvas file still describes
 * them. Of a node without a file nothing is noticed.
 */
export async function recycleRemovedNodes(
  context: FolderContext,
  host: RecycleBinHost,
  folder: EntityFolder,
  projectId: string,
): Promise<void> {
  const document = context.store.canvas.peekCanvasDocument(projectId)
  const manifest = document && (await readProjectManifest(folder.directory))
  const present = new Set(listNodes(document).map(({ id }) => id))
  if (!manifest || manifest.assets.every(({ windowId }) => present.has(windowId))) return
  const opened = await openProjectFolder(context, folder, projectId)
  const described = isCanvasEditedOutside(context, opened) ? undefined : await opened.canvas?.read()
  if (!isCanvasDocument(described)) return
  const removed = listNodes(described).flatMap(({ id }) => (present.has(id) ? [] : [id]))
  if (removed.length > 0) await moveCanvasNodesToRecycleBin(host, projectId, described, removed)
}
