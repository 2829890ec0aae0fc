import type { JsonRecord } from '#schema/record-reading'
import { createCanvasDocumentPersistScheduler } from '../../canvas-document/persist-scheduler'
import { perEditor } from '../../workbench/features/per-editor'

/** Stills come a second or so apart, and every change of the document saves the whole canvas. */
const PAUSES = { delayMs: 3000, maxWaitMs: 20_000 }

/** What the cards find out about their nodes. It is written for many nodes in one change of the document. */
export const nodeNotes = perEditor((editor) => {
  const notes = new Map<string, JsonRecord>()
  const scheduler = createCanvasDocumentPersistScheduler(write, PAUSES)

  function write() {
    scheduler.cancel()
    const written = new Map(notes)
    notes.clear()
    if (written.size > 0) editor.updateManyWindowDataWithoutHistory(written)
  }
  return {
    add(windowId: string, patch: JsonRecord) {
      notes.set(windowId, { ...notes.get(windowId), ...patch })
      scheduler.schedule()
    },
    /** At once, before the project is left. */
    write,
  }
})
