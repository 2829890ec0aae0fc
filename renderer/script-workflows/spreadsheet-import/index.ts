export { ProductionEstimate } from './production-estimate'
export { ScriptSpreadsheetImportDialog, type ScriptSpreadsheetImportDialogProps } from './script-spreadsheet-import-dialog'
export type { SpreadsheetImportCapabilities, SpreadsheetImportSurroundings } from './spreadsheet-import-controller'
export { useScriptSpreadsheetImport } from './use-script-spreadsheet-import'
