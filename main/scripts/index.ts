export {
  DOCUMENT_MIME_TYPES,
  NovelDocumentImportError,
  parseNovelDocument,
  readPdfPageTexts,
  renderPdfPages,
} from './novel-documents/novel-document'
export { ScriptSpreadsheetImportRunner } from './spreadsheet-import-runner'
