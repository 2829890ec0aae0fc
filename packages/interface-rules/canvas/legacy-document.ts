import type { CanvasDocument, CanvasMode } from '#schema/canvas/canvas-document'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'

/** The document that an older version left in the browser's storage; nothing when there is none or it can't be read. */
export function readLegacyDocument(
  mode: CanvasMode,
  storageKey: string | null | undefined,
  readStorage: (key: string) => string | null,
): CanvasDocument | undefined {
  if (!storageKey) return undefined
  try {
    return readCanvasDocument(JSON.parse(readStorage(storageKey) || 'null'), mode)
  } catch {
    return undefined
  }
}
