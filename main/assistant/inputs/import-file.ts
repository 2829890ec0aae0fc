/*
 * Takes a file by path or as bytes, copies it into the blob store, and reads its text, preview or
 * length from the stored copy, so that what is derived belongs to the bytes that were kept. Format
 * and size are checked before the copy, and the size again after it. The access check taken at the
 * start runs again before each blob is stored and before the record is saved. The record is saved
 * last, so an import that fails on the way adds no attachment to the project.
 */
import { randomUUID } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { inferAssetKind, inferMimeType } from '#schema/media-types'
import { isOneOf } from '#schema/record-reading'
import type { AssistantAttachment } from '#schema/records/assistant-attachment'
import type { AssistantImportFile } from '#schema/records/assistant-inputs'
import { ASSISTANT_FILE_MAX_BYTES, ASSISTANT_INPUT_EXTENSIONS } from '#schema/records/assistant-limits'
import { freezeLocalOperationAccess, probeCanvasExternalMedia } from '../../media'
import { DOCUMENT_MIME_TYPES, NovelDocumentImportError, parseNovelDocument, readPdfPageTexts } from '../../scripts'
import { getCanvasExternalMediaDescriptor, type LocalStore } from '../../store'
import { joinPages } from './excerpts'
import { assistantStyleImages, type InputBlob, requireListedProject, storeInputBlob } from './input-files'
import { imageForAssistant } from './input-media'

/** What a file holds, beside its bytes. */
type Content = Partial<Pick<AssistantAttachment, 'warnings' | 'pageCount' | 'durationSeconds'>> & { text?: string; preview?: Uint8Array }

const RICH_FORMATS = ['pdf', 'doc', 'docx'] as const
const RICH_MAX_BYTES = 25 * 1024 * 1024
const MAX_PAGES = 2000
const MAX_CHARACTERS = 2_000_000
const MAX_NAME_LENGTH = 240

const PREVIEW = { kind: 'image', mimeType: 'image/jpeg', fileName: 'assistant-preview.jpg' }
const EXTRACTED_TEXT = { kind: 'document', mimeType: 'text/plain', fileName: 'assistant-extracted.txt' }

/** Stores a file as an input of the project's assistant, with its text, its preview or its length. */
export async function importAssistantFile(store: LocalStore, projectId: string, file: AssistantImportFile): Promise<AssistantAttachment> {
  const check = freezeLocalOperationAccess(store)
  const keep = async (content: string | Uint8Array, blob: InputBlob) => {
    check()
    return storeInputBlob(store, content, blob)
  }
  requireListedProject(store, projectId)
  const fileName = basename(file.name)
  const extension = extname(fileName).slice(1).toLowerCase()
  if (!ASSISTANT_INPUT_EXTENSIONS.includes(extension)) throw new Error('AGENT_INPUT_FORMAT')
  const checkSize = (bytes: number) => {
    // An empty file is refused with the same code as one that is too large. PDF and Word files
    // have their own limit of 25 MiB.
    if (bytes === 0 || bytes > (isOneOf(RICH_FORMATS, extension) ? RICH_MAX_BYTES : ASSISTANT_FILE_MAX_BYTES)) throw tooLarge()
  }
  // Measured ahead of the copy, so that a file over the limit isn't written to the store first.
  checkSize(file.bytes ? file.bytes.byteLength : (await stat(file.path)).size)

  // Kind and type follow from the file's name. A damaged file with a fitting extension gets past
  // this and fails in readContent.
  const { kind, mimeType } = describeFile(fileName, extension)
  const { blobHash, sizeBytes, filePath } = await keep(file.bytes ? file.bytes : file.path, { kind, mimeType, fileName })
  // It may have grown while it was copied.
  checkSize(sizeBytes)
  // The hash is known only once the file is stored, so the test for style pictures can't come
  // earlier.
  if (assistantStyleImages(store)(blobHash)) throw new Error('AGENT_INPUT_UNAVAILABLE')

  // Text and preview are split off because they become blobs of their own. The other facts go
  // straight into the record, where their warnings replace the empty default.
  const { text = '', preview, ...facts } = await readContent(filePath, kind, extension, sizeBytes)
  if (text.length > MAX_CHARACTERS) throw tooLarge()
  const name = fileName.slice(0, MAX_NAME_LENGTH)
  const attachment: AssistantAttachment = { id: randomUUID(), name, kind, mimeType, blobHash, sizeBytes, warnings: [], ...facts }
  if (preview) {
    attachment.previewBlobHash = (await keep(preview, PREVIEW)).blobHash
    attachment.previewUrl = createTovanAssetUrl(attachment.previewBlobHash)
  }
  // Without text the hash stays absent, and reading the attachment as a document then fails in
  // requireInputFile.
  if (text) attachment.textBlobHash = (await keep(Buffer.from(text), EXTRACTED_TEXT)).blobHash
  check()
  store.assistant.saveAssistantInput(projectId, attachment)
  return attachment
}

/**
 * The canvas's own media types come first, then other images by MIME type. What remains is a
 * document, as plain text unless it is a PDF or Word file.
 */
function describeFile(fileName: string, extension: string): Pick<AssistantAttachment, 'kind' | 'mimeType'> {
  const media = getCanvasExternalMediaDescriptor(fileName)
  if (media) return media
  const mimeType = inferMimeType(`.${extension}`)
  if (mimeType && inferAssetKind(mimeType) === 'image') return { kind: 'image', mimeType }
  return { kind: 'document', mimeType: isOneOf(RICH_FORMATS, extension) ? DOCUMENT_MIME_TYPES[extension] : 'text/plain' }
}

async function readContent(filePath: string, kind: AssistantAttachment['kind'], extension: string, sizeBytes: number): Promise<Content> {
  if (kind === 'image') return { preview: (await imageForAssistant(filePath)).data }
  if (kind === 'document') {
    // The parser's own size error becomes the code used here; other errors pass through unchanged.
    return readDocument(filePath, extension, sizeBytes).catch((error: unknown) => {
      throw error instanceof NovelDocumentImportError && error.code === 'file_too_large' ? tooLarge() : error
    })
  }
  const durationSeconds = (await probeCanvasExternalMedia(filePath, kind))?.durationSeconds
  // A length of 0 is refused like a missing one, since inputRange needs an end after its start.
  if (!durationSeconds) throw new Error('AGENT_INPUT_PARSE')
  return { durationSeconds, warnings: [kind === 'video' ? 'video_frames' : 'audio_native'] }
}

async function readDocument(filePath: string, extension: string, sizeBytes: number): Promise<Content> {
  if (extension === 'pdf') {
    const pages = await readPdfPageTexts(await readFile(filePath), MAX_PAGES)
    // The page markers that joinPages writes are what readAssistantDocument later searches for, so
    // both must keep the same form.
    return { text: joinPages(pages), pageCount: pages.length, warnings: ['pdf_pages'] }
  }
  const isWord = extension === 'doc' || extension === 'docx'
  if (isWord || ['txt', 'md', 'markdown'].includes(extension)) {
    return { text: (await parseNovelDocument(filePath)).text, warnings: isWord ? ['document_text'] : [] }
  }
  // No character takes more than four bytes.
  if (sizeBytes > MAX_CHARACTERS * 4) throw tooLarge()
  // With `fatal`, bytes that aren't UTF-8 throw instead of turning into replacement characters.
  const text = new TextDecoder('utf-8', { fatal: true }).decode(await readFile(filePath))
  // A NUL is valid UTF-8 and passes the decoder, so binary content has to be caught here.
  if (text.includes('\0')) throw tooLarge()
  return { text }
}

const tooLarge = () => new Error('AGENT_INPUT_TOO_LARGE')
