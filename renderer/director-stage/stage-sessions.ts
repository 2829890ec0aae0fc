import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { readStoryboardFormat } from '#schema/canvas/script-videos/storyboard-format'
import { type DirectorStageData, normalizeDirectorStageData } from '#schema/production/director-stage/director-stage'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { perEditor } from '../workbench/features/per-editor'
import { findDirectorStageWindow } from './director-stage-window'
import { createDirectorStageWorkflow } from './director-stage-workflow'
import { createStageSession, type StageSession } from './workspace/stage-session'

const sessionsOf = perEditor(() => new Map<string, StageSession>())

/** Each stage keeps its own while the project is open, so that its selection and unsent captures outlast the workspace. */
export function stageSessionOf(editor: CanvasEditor, windowId: string): StageSession {
  const sessions = sessionsOf(editor)
  const session = sessions.get(windowId) ?? openSession(editor, windowId)
  sessions.set(windowId, session)
  return session
}

function openSession(editor: CanvasEditor, windowId: string): StageSession {
  const workflow = createDirectorStageWorkflow(editor)
  let last: { stored: unknown; data: DirectorStageData } | undefined
  return createStageSession({
    read() {
      const stored = findDirectorStageWindow(editor.documentRef.current, windowId)?.data
      if (!last || last.stored !== stored) last = { stored, data: normalizeDirectorStageData(stored) }
      return last.data
    },
    readFormat: () => readStoryboardFormat(editor.documentRef.current.windows, '', editor.get().showAspectRatioId),
    subscribe: editor.store.subscribe,
    // Whole, since a patch could not drop the active camera.
    write: (data, transactionId) =>
      editor.updateWindow(
        windowId,
        (window) => ({ ...window, data: { ...data }, updatedAt: new Date().toISOString() }),
        recordedCanvasHistoryCommit('director-stage.edit', { transactionId, screen: windowId }),
      ),
    undo: () => editor.undoOnScreen(windowId),
    redo: () => editor.redoOnScreen(windowId),
    t: (key) => editor.get().t(key),
    onCapture: (captures) => workflow.capture(windowId, captures),
    onExportPreview: (preview) => workflow.exportPreview(windowId, preview),
  })
}
