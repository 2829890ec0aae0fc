/*
 * Plugs the script workflows into the canvas: it names the layer to render and fills the slots
 * through which other parts start a script generation, review a written script or open a
 * spreadsheet.
 */
import { appToast } from '../foundation/toasts'
import { spreadsheetImportSlot } from '../nodes/import/content-import'
import type { CanvasFeature } from '../workbench/features/canvas-feature'
import { scriptGenerationSlot, writtenScriptSlot } from '../workbench/features/script-generation-slots'
import { scriptGeneration } from './generation/script-generation'
import { reviewWrittenScript } from './generation/script-order'
import { ScriptLayer } from './script-layer'
import { formatSpreadsheetImportError } from './spreadsheet-import/import-error-text'
import { spreadsheetImport } from './spreadsheet-import/spreadsheet-import'

/** From a story or a spreadsheet to a storyboard. */
export const scriptFeature: CanvasFeature = {
  Layer: ScriptLayer,
  fills: [
    scriptGenerationSlot.fill((editor) => scriptGeneration(editor).requestScriptGeneration),
    writtenScriptSlot.fill((editor) => (windowId) => reviewWrittenScript(editor, windowId)),
    spreadsheetImportSlot.fill((editor) => async (file, position) => {
      // A failed import ends here as a toast and isn't passed on to the slot's caller; once the
      // editor is closed, the error is dropped.
      try {
        await spreadsheetImport(editor).open(file, { position })
      } catch (error) {
        if (editor.isOpen()) appToast.error(formatSpreadsheetImportError(error, editor.get().t))
      }
    }),
  ],
}
