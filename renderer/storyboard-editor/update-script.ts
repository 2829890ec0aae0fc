import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import type { ScriptData } from '#schema/canvas/node-data'
import { editStoryboard, type ScriptEdit } from '#interface-rules/script-prompts/index'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'

/** The user's change of the script that the node holds now, as one undo step. False when nothing was written. */
export function updateScript(editor: CanvasEditor, windowId: string, edit: ScriptEdit, patch?: Partial<ScriptData>): boolean {
  const edited = editStoryboard(editor.documentRef.current, windowId, edit, patch)
  return edited !== undefined && editor.saveDocument(edited, recordedCanvasHistoryCommit('script.update', { screen: windowId }))
}
