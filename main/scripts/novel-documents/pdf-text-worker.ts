import { parentPort, Worker, workerData } from 'node:worker_threads'
import { type PdfText, readPdfText } from './pdf-text'

// The bundler gives this module a chunk of its own, since it is only ever loaded with `import()`, and the worker runs that same
// chunk. Imports that the rest of the program shares would bring the whole program into the worker.

/** The text at the end, and before that a sign of life for each page. */
export type PdfTextNews = PdfText | 'page'

const MAX_HEAP_MB = 1024

/** Reads a PDF on a thread of its own: it takes long, and a damaged file could take the whole program with it. */
export function startPdfTextWorker(pdf: Uint8Array): Worker {
  const { url } = import.meta
  const options = { workerData: { pdf }, resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB } }
  if (!url.endsWith('.ts')) return new Worker(new URL(url), options)
  // From the source, as in tests.
  return new Worker(`import('tsx/esm/api').then(({ tsImport }) => tsImport('${url}', '${url}'))`, { ...options, eval: true })
}

const { pdf } = (workerData ?? {}) as { pdf?: Uint8Array }
if (pdf) {
  const post = (news: PdfTextNews) => parentPort?.postMessage(news)
  void readPdfText(pdf, () => post('page')).then(post)
}
