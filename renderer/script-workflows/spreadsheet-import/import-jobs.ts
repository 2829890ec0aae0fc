import { toRecord } from '#schema/record-reading'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { perEditor } from '../../workbench/features/per-editor'
import { isBehindModal } from '../../workbench/keyboard/is-behind-modal'
import { worldBindingFlow } from '../../world-library/project-world/world-binding'
import { findScriptNode } from '../generation/script-requests'
import { presentImportedScript } from '../generation/select-world-style'
import { SpreadsheetImportController } from './spreadsheet-import-controller'

/** Nothing tells when the last dialog has closed. */
const QUIET_CHECK_MS = 500

/** The background imports of the open canvas. */
export const importJobs = perEditor(
  (editor) =>
    new SpreadsheetImportController(() => ({
      projectId: editor.get().project.id,
      capabilities: window.tovan?.capabilities,
      windows: editor.documentRef.current.windows,
      getData: (windowId) => findScriptNode(editor, windowId)?.data,
      updateScript: editor.updateScriptNodeScriptWithoutHistory,
      flushPersistence: editor.flushPersistence,
      // Each node's job is read through these surroundings, so that they must cost nothing.
      get canPresent() {
        return hasFinishedImport(editor) && isQuiet(editor)
      },
      onComplete: (windowId) => void presentImportedScript(editor, windowId),
      t: editor.get().t,
    })),
)

/** Joins the jobs that are running, and presents each finished one as soon as the user isn't busy with something else. */
export function followImportJobs(editor: CanvasEditor): () => void {
  let timer: number | undefined
  function watchIn(delayMs: number) {
    clearTimeout(timer)
    timer = window.setTimeout(() => {
      if (!editor.isOpen() || editor.get().canvasLoad.status !== 'ready') return
      importJobs(editor).watch()
      if (hasFinishedImport(editor)) watchIn(QUIET_CHECK_MS)
    }, delayMs)
  }
  const stop = editor.store.subscribe(({ document, canvasLoad }, before) => {
    if (document.windows !== before.document.windows || canvasLoad !== before.canvasLoad) watchIn(0)
  })
  watchIn(0)
  return () => {
    clearTimeout(timer)
    stop()
  }
}

function hasFinishedImport({ documentRef }: CanvasEditor): boolean {
  return documentRef.current.windows.some(({ type, data }) => {
    const job = type === 'script' ? toRecord(data.spreadsheetImportJob) : undefined
    return job?.status === 'succeeded' && job.continuation === 'pending'
  })
}

function isQuiet(editor: CanvasEditor): boolean {
  const { editingTextWindowId, activeWorldLoading } = editor.get()
  return !editingTextWindowId && !activeWorldLoading && !worldBindingFlow.get(editor) && !isBehindModal()
}
