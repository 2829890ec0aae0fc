import { useContext, useEffect, useEffectEvent } from 'react'
import { isCanvasEditableEvent } from '../clipboard/is-canvas-editable-event'
import { EditorContext } from '../editor/editor-context'
import { readUndoKey } from './read-undo-key'

/** A screen that hides the canvas hides its shortcuts, too. What was done there is undone there, while nothing covers the screen itself. */
export function useScreenUndo(screen: string, isCovered: () => boolean): void {
  const editor = useContext(EditorContext)
  const press = useEffectEvent((event: KeyboardEvent) => {
    const step = readUndoKey(event)
    if (!editor || !step || event.defaultPrevented || isCovered() || isCanvasEditableEvent(event)) return
    event.preventDefault()
    if (step === 'undo') editor.undoOnScreen(screen)
    else editor.redoOnScreen(screen)
  })
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event)
    addEventListener('keydown', listen)
    return () => removeEventListener('keydown', listen)
  }, [])
}
