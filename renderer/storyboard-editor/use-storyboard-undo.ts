import { useEffect } from 'react'
import { isCanvasEditableEvent, OPEN_SURFACE } from '../workbench/clipboard/is-canvas-editable-event'
import { useCanvasEditor } from '../workbench/editor/editor-context'
import { readUndoKey } from '../workbench/keyboard/read-undo-key'

/** The open storyboard hides the canvas and its shortcuts. What was done to it is undone on its own screen. */
export function useStoryboardUndo(windowId: string): void {
  const editor = useCanvasEditor()
  useEffect(() => {
    function press(event: KeyboardEvent) {
      const step = readUndoKey(event)
      const isCovered = document.querySelectorAll(OPEN_SURFACE).length > 1
      if (!step || event.defaultPrevented || isCovered || isCanvasEditableEvent(event)) return
      event.preventDefault()
      if (step === 'undo') editor.undoOnScreen(windowId)
      else editor.redoOnScreen(windowId)
    }
    addEventListener('keydown', press)
    return () => removeEventListener('keydown', press)
  }, [editor, windowId])
}
