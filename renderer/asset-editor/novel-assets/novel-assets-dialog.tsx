/*
 * Shows the novel assets panel in a modal for the text window named by the shared
 * `novelAssetsDialog` value, and renders nothing while that value is empty. Dismissing the dialog
 * sets the value back to null for this editor.
 */
import { Dialog, DialogContent } from '../../foundation/overlays'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { novelAssetsDialog } from './novel-asset-actions'
import { NovelAssetsPanel } from './novel-assets-panel'

export function NovelAssetsDialog() {
  const editor = useCanvasEditor()
  const opened = novelAssetsDialog.useValue()
  if (!opened) return null
  return (
    <Dialog open onOpenChange={() => novelAssetsDialog.set(editor, null)}>
      <DialogContent className="flex max-h-[85dvh] max-w-3xl flex-col">
        <NovelAssetsPanel textWindowId={opened.windowId} />
      </DialogContent>
    </Dialog>
  )
}
