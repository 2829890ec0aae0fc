import type { CanvasEditor } from '../editor/canvas-editor'
import { isConnecting } from '../editor/editor-state'

/** These finish a connection themselves, or keep it. */
const CONNECTION_ENDS = '[data-infinite-canvas-root], [data-canvas-context-menu]'

/** What the pointer has begun on the canvas goes on wherever it moves, and ends wherever it is released. */
export function followCanvasPointer(editor: CanvasEditor): () => void {
  function move(event: PointerEvent) {
    const pointer = { x: event.clientX, y: event.clientY }
    // The button was released where nobody could tell, such as in another program.
    if (event.buttons === 0) return finish(event)
    editor.dragMarquee(pointer)
    editor.dragCollection(pointer)
  }

  function finish({ clientX, clientY }: PointerEvent) {
    editor.finishMarquee({ x: clientX, y: clientY })
    editor.endCollectionDrag()
  }

  function release(event: PointerEvent) {
    finish(event)
    const isElsewhere = !(event.target instanceof Element && event.target.closest(CONNECTION_ENDS))
    if (isElsewhere && isConnecting(editor.get())) editor.cancelConnectionGesture()
  }

  /** The canvas moves below the pointer, in the next frame. */
  function turnWheel({ clientX, clientY }: WheelEvent) {
    requestAnimationFrame(() => {
      editor.dragMarquee({ x: clientX, y: clientY })
      editor.handlePointerMove({ clientX, clientY })
    })
  }

  function interrupt() {
    editor.set({ marqueeSelection: null })
    editor.endCollectionDrag()
  }

  window.addEventListener('pointermove', move)
  window.addEventListener('pointerup', release)
  window.addEventListener('pointercancel', interrupt)
  window.addEventListener('wheel', turnWheel, { passive: true })
  return () => {
    window.removeEventListener('pointermove', move)
    window.removeEventListener('pointerup', release)
    window.removeEventListener('pointercancel', interrupt)
    window.removeEventListener('wheel', turnWheel)
    interrupt()
    editor.stopViewportTravel()
  }
}
