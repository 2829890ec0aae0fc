import type { CanvasDocument } from '#schema/canvas/canvas-document'

/** For every document that has changed, before it is committed. */
export function touchDocument(document: CanvasDocument): CanvasDocument {
  return { ...document, updatedAt: new Date().toISOString() }
}
