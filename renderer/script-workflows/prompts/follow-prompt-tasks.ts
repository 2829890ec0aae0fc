import { asNode, type CanvasNode } from '#schema/canvas/node-data'
import { isComposingWithoutTasks, listLivePromptTasks, recordInterruptedComposition } from '#interface-rules/script-prompts/index'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { persistScriptPromptUpdate } from './prompt-commit'
import { isPromptRunActive, isShotReserved, runPromptTask, settleBatch, tellCompositionFailed } from './prompt-run'

/** Picks up the compositions that the canvas records as running and that nobody in this page waits for, as after a reload. */
export function followPromptTasks(editor: CanvasEditor): () => void {
  const repairing = new Set<string>()

  function repair(windowId: string) {
    repairing.add(windowId)
    void persistScriptPromptUpdate(editor, windowId, recordInterruptedComposition)
      .catch((error) => tellCompositionFailed(editor, error))
      .finally(() => repairing.delete(windowId))
  }

  function look() {
    for (const window of editor.documentRef.current.windows) {
      const node = asNode(window, 'script')
      if (!node) continue
      if (isComposingWithoutTasks(node.data) && !repairing.has(node.id)) repair(node.id)
      resumeTasks(editor, node)
    }
  }

  look()
  return editor.store.subscribe(({ document }, before) => {
    if (document.windows !== before.document.windows) look()
  })
}

function resumeTasks(editor: CanvasEditor, { id: windowId, data }: CanvasNode<'script'>) {
  const left = listLivePromptTasks(data).filter(([shotId, task]) => !isPromptRunActive(task) && !isShotReserved(editor, windowId, shotId))
  const runs = left.map(([shotId, task]) => runPromptTask(editor, { windowId, shotId, task }))
  if (runs.length > 1) void settleBatch(editor, runs)
  else runs[0]?.catch((error) => tellCompositionFailed(editor, error))
}
