import { worldStyleControlRef } from '../../workbench/chrome/world-style-control-ref'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { worldBinding } from '../../world-library/project-world/world-binding'

/** Lets the user choose the look of a script: the style of the project's world, or a world when there is none. */
export function selectWorldStyle(editor: CanvasEditor, scriptWindowId: string): void {
  // A dialog that is opening now has to be there first, or it would lie on top.
  requestAnimationFrame(() => {
    if (!editor.isOpen()) return
    if (editor.get().activeWorld) worldStyleControlRef(editor).current?.openStyleLibrary()
    else void worldBinding(editor).requestWorldSelect(scriptWindowId)
  })
}
