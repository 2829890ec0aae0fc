import type { CanvasEditor } from '../editor/canvas-editor'

/** Takes what is pasted anywhere but in a text field, and remembers where on the canvas it shall go. */
export function followCanvasPastes(editor: CanvasEditor): () => void {
  const paste = (event: ClipboardEvent) => void editor.handleNativePaste(event)
  const move = ({ target, clientX, clientY }: PointerEvent) => {
    if (editor.containerRef.current?.contains(target as Node)) editor.rememberCanvasPointer({ x: clientX, y: clientY })
  }
  window.addEventListener('paste', paste)
  window.addEventListener('pointermove', move)
  return () => {
    window.removeEventListener('paste', paste)
    window.removeEventListener('pointermove', move)
  }
}
