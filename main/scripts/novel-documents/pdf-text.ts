/*
 * Reads a PDF page by page while it is open, and either keeps the page texts apart or joins those
 * that aren't blank. Failures come back as an answer with a `code`, which callers must check for.
 */
import { type PdfFailure, withPdf } from './open-pdf'
import { extractPdfPageText } from './pdf-page-text'

const MAX_PAGES = 5000

export async function readPdfText(data: Uint8Array, onPage = () => {}): Promise<{ text: string; pageCount: number } | PdfFailure> {
  const read = await readPdfPages(data, MAX_PAGES, onPage)
  return 'code' in read ? read : { text: read.pages.filter(Boolean).join('\n\n'), pageCount: read.pages.length }
}

/** Reads page after page, and tells when each is done. */
export function readPdfPages(data: Uint8Array, maxPages: number, onPage: () => void): Promise<{ pages: string[] } | PdfFailure> {
  return withPdf<{ pages: string[] } | PdfFailure>(data, async (document) => {
    if (document.numPages > maxPages) {
      return { code: 'file_too_large', message: `PDF page count exceeds the supported limit of ${maxPages}.` }
    }
    // A blank page stays in the list as an empty string, so index 0 is page 1 and so on.
    const pages: string[] = []
    for (let number = 1; number <= document.numPages; number += 1) {
      const page = await document.getPage(number)
      pages.push(extractPdfPageText((await page.getTextContent()).items))
      page.cleanup()
      onPage()
    }
    return { pages }
  })
}
