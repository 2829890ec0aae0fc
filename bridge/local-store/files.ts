import type { JsonRecord } from '#schema/record-reading'
import type { StoredAsset } from '#schema/records/stored-asset'
import { request } from '../method'

export interface AssetImport {
  kind?: string | null
  /** The allowed ones; all when there are none. */
  extensions?: string[]
}

export interface ImportedAssets {
  assets: StoredAsset[]
  failed: { fileName: string; message: string }[]
}

/** How many files one request may bring onto a canvas. */
export const CANVAS_EXTERNAL_BATCH_MAXIMUM = 50

/** Files and the canvas nodes that will show them. */
export interface CanvasFileImport {
  projectId: string
  files: { windowId: string; filePath: string }[]
}

/** What isn't known of its size and length is null. */
export interface ImportedCanvasMedia extends Omit<StoredAsset, 'previewUrl' | 'width' | 'height' | 'durationSeconds'> {
  previewUrl: string | null
  width: number | null
  height: number | null
  durationSeconds: number | null
  /** The image as it came, when the canvas shows a smaller copy. */
  originalImage?: StoredAsset
}

interface FailedCanvasFile {
  status: 'failed'
  windowId: string
  fileName: string
  errorCode: 'unsupported_format' | 'file_too_large' | 'read_failed' | 'invalid_media' | 'drive_full'
}

export type CanvasMediaItem = { status: 'imported'; windowId: string; media: ImportedCanvasMedia } | FailedCanvasFile

export interface GeneratedAssetInput {
  /** This or `base64Data`. */
  dataUrl?: string | null
  base64Data?: string | null
  kind?: string | null
  mimeType?: string | null
  fileName?: string | null
  width?: number | null
  height?: number | null
  durationSeconds?: number | null
  generationSource?: JsonRecord | null
}

export interface NovelDocument {
  text: string
  fileName: string
  format: 'txt' | 'md' | 'doc' | 'docx' | 'pdf'
  mimeType: string
  sizeBytes: number
  pageCount?: number
  warnings: string[]
}

export interface WebImage {
  mimeType: string
  bytes: Uint8Array
}

export type NovelDocumentErrorCode =
  | 'unsupported_format'
  | 'file_too_large'
  | 'read_failed'
  | 'empty_text'
  | 'docx_parse_failed'
  | 'doc_parse_failed'
  | 'encrypted_pdf'
  | 'pdf_parse_failed'

export type NovelDocumentImport =
  | { status: 'canceled' }
  | { status: 'failed'; errorCode: NovelDocumentErrorCode }
  | { status: 'imported'; document: NovelDocument & { sourceBlobHash: string; importedAt: string } }

/** A path must come from `files.getPathForFile`; others are refused, so that a page can't read what the user didn't give it. */
export const fileImports = {
  importNovelDocument: request<() => Promise<NovelDocumentImport>>(),
  importNovelDocumentFile: request<(document: { filePath: string }) => Promise<NovelDocumentImport>>(),
  /** Null when the user cancels. */
  importAssetFile: request<(options?: AssetImport | null) => Promise<StoredAsset | null>>(),
  importAssetFilePaths: request<(filePaths: string[], options?: AssetImport | null) => Promise<ImportedAssets>>(),
  importCanvasExternalMedia: request<(media: CanvasFileImport) => Promise<{ items: CanvasMediaItem[] }>>(),
  /** A picture of a web page, which the interface can't read itself. Rejects for everything else, and for local addresses. */
  fetchWebImage: request<(url: string) => Promise<WebImage>>(),
  /** Opens a file that the studio has written for the user with the program for its kind. Others are refused. */
  openExportedFile: request<(filePath: string) => Promise<void>>(),
  /** Shows such a file in the file manager. */
  revealExportedFile: request<(filePath: string) => Promise<void>>(),
  /** For what the page made itself, or was pasted into it. */
  storeGeneratedAsset: request<(asset: GeneratedAssetInput) => Promise<StoredAsset & { originalImage?: StoredAsset }>>(),
}
