import { findSameRun, type MediaRun } from '#schema/canvas/generation-run/index'
import { withImageGenerationTaskData } from '#schema/canvas/generation-state/index'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import type { GenerationProgressEvent } from '#schema/generation/progress'
import { setFields } from '#schema/production/set-fields'
import type { JsonRecord } from '#schema/record-reading'
import { updateStoredProjectCanvasDocumentById } from '../library/projects/stored-canvas-documents'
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
    updateStoredProjectCanvasDocumentById(editor.get().project.id, (stored) => withTask(stored, run, event)).catch((error: unknown) =>
      console.error('[TovanStudio][canvas] storing a generation task failed', error),
    )
  })
}

function withTask(stored: JsonRecord, asked: MediaRun, { taskId, provider }: GenerationProgressEvent): JsonRecord | null {
  const document = readCanvasDocument(stored, 'solo')
  const run = document && findSameRun(document, asked)
  if (!document || run?.state.status !== 'generating' || run.state.generationTaskId === taskId) return null
  const task = setFields({ generationTaskId: taskId, generationProvider: provider })
  const updatedAt = new Date().toISOString()
  const node =
    run.kind === 'image'
      ? withImageGenerationTaskData(run.node, { ...run.state, ...task })
      : { ...run.node, data: { ...run.state, ...task } }
  return { ...document, updatedAt, windows: document.windows.map((window) => (window === run.node ? { ...node, updatedAt } : window)) }
}
