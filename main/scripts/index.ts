export {
  NovelDocumentImportError,
  parseNovelDocument,
} from './novel-documents/novel-document'
export { ScriptSpreadsheetImportRunner } from './spreadsheet-import-runner'
