import { ignoredCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { canceledVideoGenerationPatch } from '#schema/canvas/generation-state/index'
import { asNode } from '#schema/canvas/node-data'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { isLeftQueued, leftQueuedVideos } from '../../workbench/features/generation-task-slot'

/** Clips that wait in the queue of an earlier session were never ordered, and nothing starts them. Out of it, they can be ordered. */
export function takeLeftVideosFromQueue(editor: CanvasEditor, scriptWindowId: string, shotId?: string): void {
  for (const window of editor.documentRef.current.windows) {
    const data = asNode(window, 'video-generation')?.data
    if (data?.sourceScriptWindowId !== scriptWindowId || (shotId !== undefined && data.sourceScriptShotId !== shotId)) continue
    if (!isLeftQueued(leftQueuedVideos.get(editor), window.id, data)) continue
    editor.updateWindowData(
      window.id,
      canceledVideoGenerationPatch(data, data.generationRunId),
      ignoredCanvasHistoryCommit('generation.stop'),
    )
  }
}
