import type { JsonRecord } from '#schema/record-reading'
import type { LocalProject } from '#schema/records/project'
import { localStore, storeRequest } from '../local-store'

const ATTEMPTS = 5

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
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    const stored = await store.getCanvasDocumentSnapshot(projectId)
    if (!stored) return null
    const next = update(stored.document)
    if (!next) return stored.document
    const { saved, snapshot } = await store.saveCanvasDocumentIfRevision(projectId, next, stored.revision)
    if (saved) return snapshot?.document ?? next
  }
  throw new Error(`Canvas ${projectId} changed repeatedly while updating.`)
}
