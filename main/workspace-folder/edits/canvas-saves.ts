import type { CanvasSaveOptions } from '#bridge/local-store/projects'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { JsonRecord } from '#schema/record-reading'
import type { CanvasSaveResult, VersionedCanvasDocument } from '#schema/records/canvas-document'
import { provideEntityFolder } from '../mirror/entity-folders'
import { recycleBinHost } from '../mirror/mirror-entity'
import { followNodes, noteRemovedNodes } from '../projects/removed-nodes'
import type { FolderContext } from '../service/folder-context'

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
