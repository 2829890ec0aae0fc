import type { CanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import type { GeneratedScript } from '#schema/production/generated-script'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { updateScript } from '../update-script'

/** Changes the asset lists of the node's script as it is now. What an earlier preparation has said of them no longer holds. */
export function updateAssets(
  editor: CanvasEditor,
  windowId: string,
  edit: (script: GeneratedScript) => GeneratedScript,
  commit?: CanvasHistoryCommit,
) {
  return updateScript(editor, windowId, edit, { assetPreparationStatus: 'idle' }, commit)
}
