import type { JsonRecord } from '#schema/record-reading'
import type { LocalProject } from '#schema/records/project'
import { localStore, storeRequest } from '../local-store'

/** An update that sees the newest document is the best, but each attempt sends a whole one. */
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
    const { saved, snapshot } = await store.saveCanvasDocumentIfRevision(projectId, next, stored.revision)
    if (saved) return snapshot?.document ?? next
  }
}
