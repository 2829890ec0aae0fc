/*
 * Plugs the story assets dialog into the canvas as a layer, and fills the slot that opens it for a
 * given text node.
 */
import type { CanvasFeature } from '../../workbench/features/canvas-feature'
import { novelAssetsDialogSlot } from '../../workbench/features/workbench-slots'
import { novelAssetsDialog } from './novel-asset-actions'
import { NovelAssetsDialog } from './novel-assets-dialog'

export const novelAssetsFeature: CanvasFeature = {
  Layer: NovelAssetsDialog,
  fills: [novelAssetsDialogSlot.fill((editor) => (windowId) => novelAssetsDialog.set(editor, { windowId }))],
}
