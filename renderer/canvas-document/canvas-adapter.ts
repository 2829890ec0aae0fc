import type { CanvasSaveOptions } from '#bridge/local-store/projects'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { CanvasPresence, CanvasSnapshot } from '#schema/canvas/canvas-snapshot'

/** Where the editor's document comes from, and where it is kept. */
export interface CanvasAdapter {
  /** What is to be shown now. Fails when the stored document can't be read, and may then be tried again. */
  load(): Promise<CanvasSnapshot>
  /** Takes over an edit of the document that was shown last. Adapters without this hear of edits when they are saved. */
  stage?(document: CanvasDocument): void
  /** Resolves when the document, the last one staged, is stored. After a failure the next save brings everything along. One at a time. */
  save(document: CanvasDocument, options?: CanvasSaveOptions): Promise<void>
  /** The same for a page that may be gone before the answer. Also beside a save that is under way. */
  saveLast(document: CanvasDocument, options?: CanvasSaveOptions): Promise<void>
  /** The listener gets what others have made of the document; the next edit starts from that. Nobody is followed without a listener. */
  subscribe(listener: (snapshot: CanvasSnapshot) => void): () => void
  updatePresence(presence: CanvasPresence): void
}

/** Each person once, the last sign of life at the end. */
export function replacePresence(presence: readonly CanvasPresence[], entry: CanvasPresence): CanvasPresence[] {
  return [...presence.filter(({ id }) => id !== entry.id), entry]
}
