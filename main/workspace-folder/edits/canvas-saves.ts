import type { CanvasSaveOptions } from '#bridge/local-store/projects'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { JsonRecord } from '#schema/record-reading'
import type { CanvasSaveResult, VersionedCanvasDocument } from '#schema/records/canvas-document'
import { provideEntityFolder } from '../mirror/entity-folders'
import { recycleBinHost } from '../mirror/mirror-entity'
import { followNodes, noteRemovedNodes } from '../projects/removed-nodes'
import type { FolderContext } from '../service/folder-context'
import { withReplacedWork } from './replaced-canvas'

/**
 * Without a revision it saves over whatever is stored. The folder follows with the scan after the next pause, so that no edit
 * ever waits for a drive.
 */
export function saveCanvasDocument(
  context: FolderContext,
  projectId: string,
  document: JsonRecord,
  expectedRevision?: number,
  options?: CanvasSaveOptions,
): CanvasSaveResult {
  const { canvas } = context.store
  const before = canvas.peekCanvasDocument(projectId)
  const revision = expectedRevision ?? canvas.getCanvasDocumentRevision(projectId)
  const result = canvas.saveCanvasDocumentIfRevision(projectId, document, revision, options)
  if (result.saved) followDeletions(context, projectId, before, document)
  return result
}

export function mergeCanvasDocument(
  context: FolderContext,
  projectId: string,
  document: CanvasDocument,
  base: CanvasDocument | null,
  options?: CanvasSaveOptions,
): VersionedCanvasDocument {
  const { canvas } = context.store
  const before = canvas.peekCanvasDocument(projectId)
  const merged = canvas.mergeCanvasDocument(projectId, document, base, options)
  followDeletions(context, projectId, before, merged.document)
  return merged
}

/** To be told what a package has replaced: what was written since goes to the recycle bin, with the nodes that are gone. */
export function followReplacedCanvas(context: FolderContext, projectId: string, before: JsonRecord): void {
  const after = context.store.canvas.peekCanvasDocument(projectId)
  if (after) followDeletions(context, projectId, withReplacedWork(before, after), after)
}

/** Without the pause: until its item is made, only this process knows all of a node that was just changed. */
function followDeletions(context: FolderContext, projectId: string, before: JsonRecord | null, after: JsonRecord): void {
  if (!noteRemovedNodes(context, projectId, before, after)) return
  context.pending.markDirty('project', projectId)
  const recycle = async () => {
    const folder = await provideEntityFolder(context, 'project', projectId)
    if (folder) await followNodes(context, recycleBinHost(context), folder, projectId)
  }
  context.turns
    .run(() => context.runMaintenance(recycle))
    .catch((error: unknown) =>
      console.warn('[TovanStudio][local-workspace] Deleted nodes wait for the next scan to reach the recycle bin.', error),
    )
}
