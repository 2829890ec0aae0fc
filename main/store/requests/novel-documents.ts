import type { NovelDocumentErrorCode, NovelDocumentImport } from '#bridge/local-store/files'
import { isOneOf, isRecord } from '#schema/record-reading'
import type { AssetIntake } from '../blobs/asset-intake'
import type { ParseNovelDocument } from './services'

export const NOVEL_EXTENSIONS = ['txt', 'md', 'markdown', 'doc', 'docx', 'pdf']

const ERROR_CODES: readonly NovelDocumentErrorCode[] = [
  'unsupported_format',
  'file_too_large',
  'read_failed',
  'empty_text',
  'docx_parse_failed',
  'doc_parse_failed',
  'encrypted_pdf',
  'pdf_parse_failed',
]

/** Reads a story from a file and keeps the file. What goes wrong is part of the answer. */
export async function importNovelDocument(assets: AssetIntake, parse: ParseNovelDocument, filePath: string): Promise<NovelDocumentImport> {
  try {
    const document = await parse(filePath)
    const { blobHash } = await assets.importAssetFile(filePath, { kind: 'novel_source', extensions: NOVEL_EXTENSIONS })
    return { status: 'imported', document: { ...document, sourceBlobHash: blobHash, importedAt: new Date().toISOString() } }
  } catch (error) {
    const code = isRecord(error) ? error.code : undefined
    return { status: 'failed', errorCode: isOneOf(ERROR_CODES, code) ? code : 'read_failed' }
  }
}
