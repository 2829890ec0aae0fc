import { appToast } from '../foundation/toasts'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { createFeatureState } from '../workbench/features/feature-state'
import { scriptDialog } from './script-dialog-state'

/** What last went wrong in the open script dialog. The dialog takes it away again. */
export const operationNotice = createFeatureState<{ summary: string; detail: string } | null>(null)

/** In the dialog's footer, or as a toast when the user has closed the dialog meanwhile. */
export function reportOperationError(editor: CanvasEditor, detail: string, summary?: string): void {
  if (!editor.isOpen()) return
  if (!scriptDialog.get(editor)) appToast.error(detail)
  else operationNotice.set(editor, { detail, summary: summary ?? editor.get().t('canvas.scriptDialog.notices.operationFailed') })
}
