import { createRequire } from 'node:module'
import { dirname, join, sep } from 'node:path'
import { extractPdfPageText } from './pdf-page-text'

export type PdfText =
  { text: string; pageCount: number } | { code: 'encrypted_pdf' | 'pdf_parse_failed' | 'file_too_large'; message: string }

const MAX_PAGES = 5000

/** Reads page after page, and tells when each is done. */
export async function readPdfText(data: Uint8Array, onPage: () => void = () => {}): Promise<PdfText> {
  const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const folder = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))
  // Chinese documents often leave it to the reader which character a code means.
  const cMapUrl = join(folder, 'cmaps') + sep
  const loading = getDocument({ data, cMapUrl, useSystemFonts: true, isEvalSupported: false, verbosity: 0 })
  try {
    const document = await loading.promise
    const pageCount = document.numPages
    if (pageCount > MAX_PAGES) {
      return { code: 'file_too_large', message: `PDF page count exceeds the supported limit of ${MAX_PAGES}.` }
    }
    const pages: string[] = []
    for (let number = 1; number <= pageCount; number += 1) {
      const page = await document.getPage(number)
      try {
        pages.push(extractPdfPageText((await page.getTextContent()).items))
      } finally {
        page.cleanup()
      }
      onPage()
    }
    return { text: pages.filter(Boolean).join('\n\n'), pageCount }
  } catch (error) {
    const { name, message } = error instanceof Error ? error : new Error(String(error))
    return { code: name === 'PasswordException' || /password/iu.test(message) ? 'encrypted_pdf' : 'pdf_parse_failed', message }
  } finally {
    await loading.destroy().catch(() => {})
  }
}
