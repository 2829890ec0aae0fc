import { COMMAND_PRIORITY_CRITICAL, type LexicalEditor, mergeRegister, REDO_COMMAND, UNDO_COMMAND } from 'lexical'

/** Half a word is in no history: undoing then would take the words before it, for good. Answers how to stop. */
export function keepUndoFromComposing(editor: LexicalEditor): () => void {
  const isRefused = () => editor.isComposing()
  return mergeRegister(
    editor.registerCommand(UNDO_COMMAND, isRefused, COMMAND_PRIORITY_CRITICAL),
    editor.registerCommand(REDO_COMMAND, isRefused, COMMAND_PRIORITY_CRITICAL),
  )
}
