import { type PdfFailure, withPdf } from './open-pdf'

/** Pages count from 1, and both ends belong to the range. */
export interface PdfPageRange {
  start: number
  end: number
  /** The longer side of a picture at most. */
  sidePixels: number
}

/** What the library draws on outside a browser. Its own types leave that open. */
interface CanvasFactory {
  create(width: number, height: number): { canvas: { toBuffer(type: 'image/png'): Uint8Array } }
}

const MAX_SCALE = 2

export function drawPdfPages(data: Uint8Array, range: PdfPageRange, onPage: () => void): Promise<{ pictures: Uint8Array[] } | PdfFailure> {
  return withPdf(data, async (document) => {
    const pictures: Uint8Array[] = []
    for (let number = range.start; number <= range.end; number += 1) {
      const page = await document.getPage(number)
      const { width, height } = page.getViewport({ scale: 1 })
      const viewport = page.getViewport({ scale: Math.min(MAX_SCALE, range.sidePixels / Math.max(width, height)) })
      const { canvas } = (document.canvasFactory as CanvasFactory).create(Math.ceil(viewport.width), Math.ceil(viewport.height))
      await page.render({ canvas, viewport }).promise
      pictures.push(new Uint8Array(canvas.toBuffer('image/png')))
      page.cleanup()
      onPage()
    }
    return { pictures }
  })
}
