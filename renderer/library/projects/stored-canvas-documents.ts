import { findCanvasChanges } from '#schema/canvas/canvas-changes'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import type { JsonRecord } from '#schema/record-reading'
import type { CanvasSaveResult, VersionedCanvasDocument } from '#schema/records/canvas-document'
import type { LocalProject } from '#schema/records/project'
import { type LocalStore, localStore, storeRequest } from '../local-store'

/** An update that sees the newest document is the best, but each attempt reads a whole one. */
const ATTEMPTS = 3

export const getStoredProjectCanvasDocumentById = storeRequest('getCanvasDocument')
const saveCanvasDocument = storeRequest('saveCanvasDocument')

export function getStoredProjectCanvasDocument(project: Pick<LocalProject, 'id'>): Promise<JsonRecord | null> {
  return getStoredProjectCanvasDocumentById(project.id)
}

/**
 * Changes the newest document, whoever else is writing, and answers the one that is stored afterwards. The update may run
 * several times, so it must only compute; with null it leaves the document as it is.
 */
export async function updateStoredProjectCanvasDocumentById(
  projectId: string,
  update: (document: JsonRecord) => JsonRecord | null,
): Promise<JsonRecord | null> {
  const store = localStore()
  if (!store) {
    const document = await getStoredProjectCanvasDocumentById(projectId)
    const next = document && update(document)
    if (next) await saveCanvasDocument(projectId, next)
    return next ?? document
  }
  for (let attempt = 1; ; attempt += 1) {
    const stored = await store.getCanvasDocumentSnapshot(projectId)
    if (!stored) return null
    const next = update(stored.document)
    if (!next) return stored.document
    // While a batch of pictures comes in, somebody else is first each time.
    if (attempt > ATTEMPTS) return (await store.mergeCanvasDocument(projectId, next, stored.document)).document
    const { saved, snapshot } = await saveChanged(store, projectId, stored, next)
    if (saved) return snapshot?.document ?? next
  }
}

/** Only what has changed travels: the whole of a large canvas would keep the page from everything else for a moment. */
function saveChanged(
  store: LocalStore,
  projectId: string,
  { document, revision }: VersionedCanvasDocument,
  next: JsonRecord,
): Promise<CanvasSaveResult> {
  const mode = document.mode === 'collaboration' ? 'collaboration' : 'solo'
  const [before, after] = [readCanvasDocument(document, mode), readCanvasDocument(next, mode)]
  return before && after
    ? store.saveCanvasChanges(projectId, findCanvasChanges(before, after), revision)
    : store.saveCanvasDocumentIfRevision(projectId, next, revision)
}
