import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type { PDFDocumentProxy } from 'pdfjs-dist/types/src/display/api'

export interface PdfFailure {
  code: 'encrypted_pdf' | 'pdf_parse_failed' | 'file_too_large'
  message: string
}

/** A busy computer takes long for it. The larger part, which has no types, would otherwise be loaded with the first document. */
export async function loadPdfLibrary() {
  // @ts-expect-error
  await import('pdfjs-dist/legacy/build/pdf.worker.mjs')
  return import('pdfjs-dist/legacy/build/pdf.mjs')
}

/** Opens a document for the time of the work. Whatever fails is answered, not thrown. */
export async function withPdf<Result>(data: Uint8Array, work: (pdf: PDFDocumentProxy) => Promise<Result>): Promise<Result | PdfFailure> {
  const { getDocument } = await loadPdfLibrary()
  const library = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))
  const folder = (name: string) => `${join(library, name)}/`
  const loading = getDocument({
    data,
    // Chinese documents often leave it to the reader which character a code means.
    cMapUrl: folder('cmaps'),
    standardFontDataUrl: folder('standard_fonts'),
    // The decoders of scanned pages.
    wasmUrl: folder('wasm'),
    useSystemFonts: true,
    isEvalSupported: false,
    verbosity: 0,
  })
  try {
    return await work(await loading.promise)
  } catch (error) {
    const { name, message } = error instanceof Error ? error : new Error(String(error))
    return { code: name === 'PasswordException' || /password/iu.test(message) ? 'encrypted_pdf' : 'pdf_parse_failed', message }
  } finally {
    await loading.destroy().catch(() => {})
  }
}
