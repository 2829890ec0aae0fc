import { parentPort, Worker, workerData } from 'node:worker_threads'
import { ArchiveTooLargeError } from '#schema/scripts/archive-entries'
import { isCompoundFile } from './compound-file'
import { readDocText } from './doc-text'
import { readDocxText } from './docx-text'
import { loadPdfLibrary, type PdfFailure } from './open-pdf'
import { drawPdfPages, type PdfPageRange } from './pdf-pictures'
import { readPdfPages, readPdfText } from './pdf-text'

// The worker runs this very module. It is an entry of the build, so that it doesn't bring the whole program with it.

export type DocumentJob = { bytes: Uint8Array } & (
  | { task: 'text'; format: 'doc' | 'docx' | 'pdf'; maxCharacters: number }
  | { task: 'pages'; format: 'pdf'; maxPages: number }
  | { task: 'pictures'; format: 'pdf'; range: PdfPageRange }
)

export interface DocumentAnswers {
  text: { text: string; pageCount: number }
  pages: { pages: string[] }
  pictures: { pictures: Uint8Array[] }
}

type DocumentOutcome =
  DocumentAnswers[DocumentJob['task']] | PdfFailure | { code: 'doc_parse_failed' | 'docx_parse_failed'; message: string }

/** The outcome at the end, and before that signs of life: once the reader is loaded, and for each page of a PDF. */
export type DocumentNews = DocumentOutcome | 'ready' | 'page'

const MAX_HEAP_MB = 1024

/** Reads a document on a thread of its own: it takes long, and a damaged file could take the whole program with it. */
export function startDocumentWorker(documentJob: DocumentJob): Worker {
  const { url } = import.meta
  const options = { workerData: { documentJob }, resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB } }
  if (!url.endsWith('.ts')) return new Worker(new URL(url), options)
  // From the source, as in tests.
  return new Worker(`import('tsx/esm/api').then(({ tsImport }) => tsImport('${url}', '${url}'))`, { ...options, eval: true })
}

async function readDocument(job: DocumentJob, onPage: () => void): Promise<DocumentOutcome> {
  if (job.task === 'pages') return readPdfPages(job.bytes, job.maxPages, onPage)
  if (job.task === 'pictures') return drawPdfPages(job.bytes, job.range, onPage)
  const { format, bytes, maxCharacters } = job
  if (format === 'pdf') return readPdfText(bytes, onPage)
  try {
    // Many documents of either kind have the other's name.
    return { text: isCompoundFile(bytes) ? readDocText(bytes) : readDocxText(bytes, maxCharacters), pageCount: 0 }
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error)
    return { code: error instanceof ArchiveTooLargeError ? 'file_too_large' : `${format}_parse_failed`, message }
  }
}

const { documentJob } = (workerData ?? {}) as { documentJob?: DocumentJob }
if (documentJob) {
  const post = (news: DocumentNews) => parentPort?.postMessage(news)
  const loading = documentJob.format === 'pdf' ? loadPdfLibrary() : Promise.resolve()
  void loading
    .then(() => {
      post('ready')
      return readDocument(documentJob, () => post('page'))
    })
    .then(post)
}
