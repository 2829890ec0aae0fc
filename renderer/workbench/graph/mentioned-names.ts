import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { buildManualReferenceMentionOptions, readNodeUploads } from '#schema/canvas/generation-inputs/index'
import { callNodesByPresentNames as callNodes, readMentions } from '#schema/canvas/mentioned-names'
import { buildCanvasReferenceMentionOptions, buildWorldAssetMentionOptions } from '../../asset-controls'
import type { CanvasEditor } from '../editor/canvas-editor'

/** The nodes after one of them got another name: prompts that mean it say the new one. */
export const renameInPrompts = (editor: CanvasEditor, windows: readonly CanvasWindow[], renamedId: string | null): CanvasWindow[] =>
  windows.map((window) =>
    readMentions(window).some(({ windowId }) => windowId === renamedId) ? callNodesByPresentNames(editor, window, windows) : window,
  )

/** The node with prompts that call the canvas's pictures, clips and sounds as the prompt's field offers them now. */
export function callNodesByPresentNames(
  editor: CanvasEditor,
  node: CanvasWindow,
  windows: readonly CanvasWindow[] = editor.documentRef.current.windows,
): CanvasWindow {
  const { t, activeWorld } = editor.get()
  const worldOptions = buildWorldAssetMentionOptions(activeWorld, t)
  return callNodes(node, [
    ...buildManualReferenceMentionOptions(readNodeUploads(node.data), ''),
    ...buildCanvasReferenceMentionOptions({ windows, targetWindowId: node.id, targetWindowType: node.type, worldOptions, t }),
  ])
}
