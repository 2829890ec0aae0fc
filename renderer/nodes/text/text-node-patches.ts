import type { NovelDocumentImport } from '#bridge/local-store/files'
import type { JsonRecord } from '#schema/record-reading'

export type ImportedNovelDocument = Extract<NovelDocumentImport, { status: 'imported' }>['document']

/** What was read from the old text no longer holds. */
export const createTextPatch = (text: string): JsonRecord => ({
  text,
  editorMode: 'editing',
  extractedAssets: [],
  worldDraft: undefined,
})

export function createImportPatch({ text, ...sourceDocument }: ImportedNovelDocument): JsonRecord {
  return { ...createTextPatch(text), sourceDocument }
}
