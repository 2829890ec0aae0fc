import { isEqual } from '../is-equal'
import type { JsonRecord } from '../record-reading'

export interface VersionedCanvasDocument<Document extends JsonRecord = JsonRecord> {
  document: Document
  /** 1 for a new document, raised by one with every save. */
  revision: number
}

export interface CanvasSaveResult {
  saved: boolean
  /** What is stored afterwards; of another writer when nothing was saved. */
  snapshot: VersionedCanvasDocument | null
}

/** Whether a save changed the project itself, not only what the user was looking at. */
export function hasCanvasProjectContentChanged(previous: JsonRecord | null, next: JsonRecord): boolean {
  return previous === null || !isEqual(canvasProjectContent(previous), canvasProjectContent(next))
}

export function canvasProjectContent(document: JsonRecord): JsonRecord {
  const { mode: _mode, updatedAt: _updatedAt, viewport: _viewport, ...content } = document
  return content
}
