export { assetAudit } from './asset-audit'
export { ScriptImportEntry } from './script-import-entry'
export { spreadsheetImport } from './spreadsheet-import'
