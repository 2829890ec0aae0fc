import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import type { JsonRecord } from '#schema/record-reading'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'

/** The node as it is now, which may be ahead of the one that was drawn. */
export const findNode = (editor: CanvasEditor, windowId: string) => indexWindows(editor.documentRef.current.windows).get(windowId)

/** For an edit that may end long after it began, even after its panel has closed. */
export function patchNode(editor: CanvasEditor, windowId: string, patchOf: (node: CanvasWindow) => JsonRecord | undefined): void {
  const node = findNode(editor, windowId)
  const patch = node && patchOf(node)
  if (patch) editor.updateWindowData(windowId, patch)
}
