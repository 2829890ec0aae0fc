import { equalJsonValue } from '../equal-json-value'
import type { JsonRecord } from '../record-reading'

export interface VersionedCanvasDocument<Document extends JsonRecord = JsonRecord> {
  document: Document
  /** 1 for a new document, raised by one with every save. */
  revision: number
}

/** Whether a save changed the project itself, not only what the user was looking at. */
export function hasCanvasProjectContentChanged(previous: JsonRecord | null, next: JsonRecord): boolean {
  return previous === null || !equalJsonValue(canvasProjectContent(previous), canvasProjectContent(next))
}

export function canvasProjectContent(document: JsonRecord): JsonRecord {
  const { mode: _mode, updatedAt: _updatedAt, viewport: _viewport, ...content } = document
  return content
}
