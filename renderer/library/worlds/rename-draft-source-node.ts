/*
 * Carries a draft's new name over to the canvas node it came from, inside the stored document of
 * its project.
 */
import { renameDraftAssetSourceNodeInDocument } from '#interface-rules/canvas/draft-source-node'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import type { DraftAsset } from '#schema/records/draft-asset'
import { updateStoredProjectCanvasDocumentById } from '../projects/stored-canvas-documents'

/** For a project that isn't open. */
export async function renameStoredDraftAssetSourceNode(draft: DraftAsset, name: string): Promise<void> {
  if (!draft.projectId || !draft.sourceNodeId) return
  await updateStoredProjectCanvasDocumentById(draft.projectId, (stored) => {
    const document = readCanvasDocument(stored, 'solo')
    const renamed = document && renameDraftAssetSourceNodeInDocument(document, draft, name)
    // Null stands for nothing to write, either because the document couldn't be read or because
    // the renaming gave no new document.
    return renamed ? { ...renamed } : null
  })
}
