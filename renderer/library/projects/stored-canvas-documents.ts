import type { CanvasSaveOptions } from '#bridge/local-store/projects'
import { applyCanvasChanges, type CanvasChangesResult, findShortCanvasChanges } from '#schema/canvas/canvas-changes'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import type { JsonRecord } from '#schema/record-reading'
import type { VersionedCanvasDocument } from '#schema/records/canvas-document'
import type { LocalProject } from '#schema/records/project'
import { type LocalStore, localStore, storeRequest } from '../local-store'

/** An update that sees the newest document is the best, but each attempt may read a whole one. */
const ATTEMPTS = 3

export const getStoredProjectCanvasDocumentById = storeRequest('getCanvasDocument')
const saveCanvasDocument = storeRequest('saveCanvasDocument')

type ReadStored = () => VersionedCanvasDocument<CanvasDocument> | undefined

/** By project, the stored version that its open canvas knows. */
const openCanvases = new Map<string, ReadStored>()

/** For all who change the stored canvas while it is open, until the answered function is called: a large one takes seconds to travel. */
export function offerStoredCanvas(projectId: string, read: ReadStored): () => void {
  openCanvases.set(projectId, read)
  return () => {
    if (openCanvases.get(projectId) === read) openCanvases.delete(projectId)
  }
}

export const isStoredCanvasOpen = (projectId: string): boolean => openCanvases.has(projectId)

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
    const stored = (await readKnown(store, projectId)) ?? (await store.getCanvasDocumentSnapshot(projectId))
    if (!stored) return null
    const next = update(stored.document)
    if (!next) return stored.document
    const options = { inBackground: !openCanvases.has(projectId) }
    // While a batch of pictures comes in, somebody else is first each time.
    if (attempt > ATTEMPTS) return (await store.mergeCanvasDocument(projectId, next, stored.document, options)).document
    const { saved, snapshot } = await saveChanged(store, projectId, stored, next, options)
    if (saved) return snapshot?.document ?? next
  }
}

/** What the open canvas knows, with what others have stored since. Nothing when the whole document is to be read. */
async function readKnown(store: LocalStore, projectId: string): Promise<VersionedCanvasDocument | undefined> {
  const known = openCanvases.get(projectId)?.()
  if (!known || (await store.getCanvasDocumentRevision(projectId)) === known.revision) return known
  const news = await store.getCanvasNews(projectId, known.revision)
  const document = news && applyCanvasChanges(known.document, news.changes)
  return document ? { document, revision: news.revision } : undefined
}

/** Only what has changed travels: the whole of a large canvas would keep the page from everything else for a moment. */
function saveChanged(
  store: LocalStore,
  projectId: string,
  { document, revision }: VersionedCanvasDocument,
  next: JsonRecord,
  options: CanvasSaveOptions,
): Promise<CanvasChangesResult> {
  const mode = document.mode === 'collaboration' ? 'collaboration' : 'solo'
  const [before, after] = [readCanvasDocument(document, mode), readCanvasDocument(next, mode)]
  return before && after
    ? store.saveCanvasChanges(projectId, findShortCanvasChanges(before, after), revision, options)
    : store.saveCanvasDocumentIfRevision(projectId, next, revision, options)
}
