import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { findSameRun, type MediaRun } from '#schema/canvas/generation-run/index'
import { withImageGenerationTaskData } from '#schema/canvas/generation-state/index'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import { settleCanvasDocument } from '#schema/canvas/settle-canvas-document'
import type { GenerationProgressEvent } from '#schema/generation/progress'
import { setFields } from '#schema/production/set-fields'
import { isStoredCanvasOpen, updateStoredProjectCanvasDocumentById } from '../library/projects/stored-canvas-documents'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'

/**
 * A run can get its task after the project was left. The stored canvas has to learn of it: were the program quit before the result
 * is there, nothing else would lead to it.
 */
export function storeTaskAfterLeaving(editor: CanvasEditor, run: MediaRun): (() => void) | undefined {
  let seenTaskId = run.state.generationTaskId
  const listen = run.kind === 'image' ? 'onImageGenerationProgress' : 'onVideoGenerationProgress'
  return window.tovan?.capabilities[listen]((event) => {
    if (editor.isOpen() || event.runId !== run.runId || !event.taskId || event.taskId === seenTaskId) return
    seenTaskId = event.taskId
    updateLeftNode(editor, run, (now) => withTask(now, event)).catch((error: unknown) =>
      console.error('[TovanStudio][canvas] storing a generation task failed', error),
    )
  })
}

function withTask({ kind, node, state }: MediaRun, { taskId, provider }: GenerationProgressEvent): CanvasWindow | null {
  if (state.generationTaskId === taskId) return null
  const task = setFields({ generationTaskId: taskId, generationProvider: provider })
  const updatedAt = new Date().toISOString()
  return kind === 'image'
    ? { ...withImageGenerationTaskData(node, { ...state, ...task }), updatedAt }
    : { ...node, data: { ...state, ...task }, updatedAt }
}

/** And not opened again since: an open canvas takes the results of its runs itself. */
export const hasLeft = (editor: CanvasEditor): boolean => !editor.isOpen() && !isStoredCanvasOpen(editor.get().project.id)

/**
 * Agents and the user's other devices read the stored canvas, where nobody else shows a result once the project was left. Never rejects:
 * opened again, the canvas takes the result from its media version.
 */
export async function showAfterLeaving<Run extends MediaRun>(editor: CanvasEditor, run: Run, show: (now: Run) => CanvasWindow | null) {
  await updateLeftNode(editor, run, show).catch((error: unknown) =>
    console.error('[TovanStudio][canvas] showing a result in a project that was left failed', error),
  )
}

/** While the stored node still waits for the run. */
async function updateLeftNode<Run extends MediaRun>(editor: CanvasEditor, asked: Run, update: (now: Run) => CanvasWindow | null) {
  await updateStoredProjectCanvasDocumentById(editor.get().project.id, (stored) => {
    const document = readCanvasDocument(stored, 'solo')
    const run = document && findSameRun(document, asked)
    const node = run?.state.status === 'generating' ? update(run) : null
    return document && run && node ? settleCanvasDocument(withNode(document, run.node, node), document) : null
  })
}

const withNode = (document: CanvasDocument, before: CanvasWindow, after: CanvasWindow): CanvasDocument => ({
  ...document,
  updatedAt: after.updatedAt,
  windows: document.windows.map((window) => (window === before ? after : window)),
})
