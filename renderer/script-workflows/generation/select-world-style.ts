import { worldStyleControlRef } from '../../workbench/chrome/world-style-control-ref'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { scriptDialogSlot } from '../../workbench/features/workbench-slots'
import { isBehindModal } from '../../workbench/keyboard/is-behind-modal'
import { worldBinding } from '../../world-library/project-world/world-binding'

/** In case the storyboard never comes, as when its node is deleted meanwhile. */
const STORYBOARD_WAIT_MS = 10_000

/** Lets the user choose the look of a script: the style of the project's world, or a world when there is none. */
export function selectWorldStyle(editor: CanvasEditor, scriptWindowId: string): void {
  if (editor.get().activeWorld) worldStyleControlRef(editor).current?.openStyleLibrary()
  else void worldBinding(editor).requestWorldSelect(scriptWindowId)
}

/** Opens the assets of an imported script, and asks for their look. */
export async function presentImportedScript(editor: CanvasEditor, scriptWindowId: string): Promise<void> {
  scriptDialogSlot.of(editor)?.(scriptWindowId, 'assets')
  // The storyboard's code is loaded on first use, and the dialog that opens last lies on top.
  const limit = performance.now() + STORYBOARD_WAIT_MS
  do await new Promise(requestAnimationFrame)
  while (!isBehindModal() && performance.now() < limit)
  if (editor.isOpen()) selectWorldStyle(editor, scriptWindowId)
}
