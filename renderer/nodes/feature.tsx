/*
 * Plugs the nodes into the workbench: a layer with the expanded text editor and the media preview,
 * and a fill that offers the canvas imports in their slot.
 */
import type { CanvasFeature } from '../workbench/features/canvas-feature'
import { canvasImportSlot } from '../workbench/features/workbench-slots'
import { OpenMediaPreview } from './frame/open-media-preview'
import { canvasImports } from './import/canvas-import-actions'
import { ExpandedTextEditor } from './text/expanded-text-editor'

export const nodesFeature: CanvasFeature = {
  Layer: () => (
    <>
      <ExpandedTextEditor />
      <OpenMediaPreview />
    </>
  ),
  fills: [canvasImportSlot.fill(canvasImports)],
}
