import { type CanvasDocument, type CanvasMode, createEmptyDocument } from '#schema/canvas/canvas-document'

/** What is shown until the stored canvas has been read. */
export function createWorkbenchDocument(mode: CanvasMode, title: string): CanvasDocument {
  return { ...createEmptyDocument(mode), title }
}
