import { type CanvasDocument, type CanvasMode, isCanvasDocument } from './canvas-document'

/** The document that an older version left in the browser's storage; nothing when there is none or it can't be read. */
export function readLegacyDocument(
  mode: CanvasMode,
  storageKey: string | null | undefined,
  readStorage: (key: string) => string | null,
): CanvasDocument | undefined {
  if (!storageKey) return undefined
  try {
    const document: unknown = JSON.parse(readStorage(storageKey) || 'null')
    // Whoever opens it repairs the viewport and the rest.
    return isCanvasDocument(document) ? ({ connections: [], groups: [], ...document, mode } as unknown as CanvasDocument) : undefined
  } catch {
    return undefined
  }
}
