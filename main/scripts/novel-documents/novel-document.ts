/*
 * Turns a story file into plain text with its details, and gives the page texts or page pictures
 * of PDF bytes already in memory. The path's ending decides the format, and the file is measured
 * before it is read. Plain text is then decoded here, while the other formats go to a worker that
 * lives for one job and answers through a single promise. Failures of reading and parsing leave as
 * one error class with a code; an aborted job throws its signal's reason instead.
 */
import { readFile, stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import type { NovelDocument, NovelDocumentErrorCode } from '#bridge/local-store/files'
import { failureMessage } from '#schema/generation/technical-message'
import { decodeText } from '#schema/scripts/decode-text'
import type { DocumentAnswers, DocumentJob, DocumentNews } from './document-worker'
import type { PdfPageRange } from './pdf-pictures'

type NovelDocumentFormat = NovelDocument['format']

export class NovelDocumentImportError extends Error {
  override readonly name = 'NovelDocumentImportError'
  readonly code: NovelDocumentErrorCode

  constructor(code: NovelDocumentErrorCode, message: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}

const FORMATS = new Map<string, NovelDocumentFormat>([
  ['.txt', 'txt'],
  ['.md', 'md'],
  ['.markdown', 'md'],
  ['.doc', 'doc'],
  ['.docx', 'docx'],
  ['.pdf', 'pdf'],
])
export const DOCUMENT_MIME_TYPES: Record<NovelDocumentFormat, string> = {
  txt: 'text/plain',
  md: 'text/markdown',
  doc: 'application/msword',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  pdf: 'application/pdf',
}

const MAX_RICH_BYTES = 100 * 1024 * 1024
const MAX_TEXT_BYTES = 20 * 1024 * 1024
/** A novel of many volumes. */
const MAX_CHARACTERS = 5_000_000
/** Without news of another page. How long its reader takes to load isn't the document's fault. */
const SILENCE_LIMIT_MS = 60_000

/** Reads the text of a story. Every failure is a `NovelDocumentImportError`. */
export async function parseNovelDocument(filePath: string): Promise<NovelDocument> {
  // Lower case lets "Story.TXT" find '.txt'. A name without an ending gives '' and is refused
  // before the disk is touched.
  const format = FORMATS.get(extname(filePath).toLowerCase())
  if (!format) throw new NovelDocumentImportError('unsupported_format', 'Unsupported novel source format.')
  const isPlain = format === 'txt' || format === 'md'
  const { bytes, sizeBytes } = await readDocumentFile(filePath, isPlain ? MAX_TEXT_BYTES : MAX_RICH_BYTES)
  const { text: extracted, pageCount } = isPlain
    ? { text: readPlainText(bytes), pageCount: 0 }
    : await runInWorker({ task: 'text', format, bytes, maxCharacters: MAX_CHARACTERS })
  // Done before counting, so that a Windows line end counts as one character: "a\r\nb\rc" becomes
  // "a\nb\nc".
  const untrimmed = extracted.replace(/\r\n?/gu, '\n').replaceAll('\0', '')
  // Counted with the blanks around it, so that a text which its reader has broken off never passes as the whole story.
  if (untrimmed.length > MAX_CHARACTERS) {
    throw new NovelDocumentImportError('file_too_large', 'Novel source text exceeds the supported character limit.')
  }
  const text = untrimmed.trim()
  if (text === '') {
    const message =
      format === 'pdf' ? 'PDF does not contain an extractable text layer.' : 'Novel source file does not contain readable text.'
    throw new NovelDocumentImportError('empty_text', message)
  }
  return {
    text,
    fileName: basename(filePath),
    format,
    mimeType: DOCUMENT_MIME_TYPES[format],
    sizeBytes,
    ...(pageCount > 0 && { pageCount }),
    warnings: isPlain ? [] : [`${format}_layout_not_preserved`],
  }
}

/** The text of each page, which is empty for a scanned one. */
export async function readPdfPageTexts(bytes: Uint8Array, maxPages: number): Promise<string[]> {
  return (await runInWorker({ task: 'pages', format: 'pdf', bytes, maxPages })).pages
}

/** A PNG of each page of the range. */
export async function renderPdfPages(bytes: Uint8Array, range: PdfPageRange, signal: AbortSignal): Promise<Uint8Array[]> {
  return (await runInWorker({ task: 'pictures', format: 'pdf', bytes, range }, signal)).pictures
}

async function readDocumentFile(filePath: string, maxBytes: number): Promise<{ bytes: Uint8Array; sizeBytes: number }> {
  try {
    const stats = await stat(filePath)
    // A folder ends here. This plain error gets the code `read_failed` in the catch below, while
    // the size error keeps its own.
    if (!stats.isFile()) throw new Error('Novel source path is not a file.')
    if (stats.size > maxBytes) {
      throw new NovelDocumentImportError('file_too_large', 'Novel source file exceeds the supported size limit.')
    }
    return { bytes: await readFile(filePath), sizeBytes: stats.size }
  } catch (error) {
    throw toImportError('read_failed', error)
  }
}

function readPlainText(bytes: Uint8Array): string {
  try {
    return decodeText(bytes)
  } catch (error) {
    throw toImportError('read_failed', error)
  }
}

async function runInWorker<Job extends DocumentJob>(job: Job, signal?: AbortSignal): Promise<DocumentAnswers[Job['task']]> {
  const { startDocumentWorker } = await import('./document-worker')
  // The signal may have aborted during the import, and a listener added afterwards would no longer
  // hear of it.
  signal?.throwIfAborted()
  const worker = startDocumentWorker(job)
  // Serves abort, silence and cleanup alike. Ending the worker makes it exit, which rejects the
  // promise if nothing has settled it yet.
  const stop = () => void worker.terminate()
  let timer: NodeJS.Timeout | undefined
  signal?.addEventListener('abort', stop)
  try {
    return await new Promise((resolve, reject) => {
      worker.on('message', (news: DocumentNews) => {
        // Each page restarts the full minute: with news 50 s and 100 s after `ready`, the worker
        // may stay silent until 160 s.
        if (news === 'ready') timer = setTimeout(stop, SILENCE_LIMIT_MS)
        else if (news === 'page') timer?.refresh()
        else if ('code' in news) reject(new NovelDocumentImportError(news.code, news.message))
        else resolve(news as DocumentAnswers[Job['task']])
      })
      worker.once('error', reject)
      worker.once('exit', () => reject(new Error('Reading the document took too long.')))
    })
  } catch (error) {
    // After an abort the promise fails through the worker's exit, so the signal's reason has to go
    // first, or a cancelled job would look like a parse failure.
    signal?.throwIfAborted()
    throw toImportError(`${job.format}_parse_failed`, error)
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', stop)
    stop()
  }
}

/**
 * Keeps an error that already has a code, so `file_too_large` from a worker isn't turned into
 * `pdf_parse_failed`. Others are wrapped, with the original as `cause`.
 */
function toImportError(code: NovelDocumentErrorCode, error: unknown): NovelDocumentImportError {
  if (error instanceof NovelDocumentImportError) return error
  return new NovelDocumentImportError(code, failureMessage(error), { cause: error })
}
