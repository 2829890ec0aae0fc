import type { TextMarkedContent } from 'pdfjs-dist/types/src/display/api'
import { replaceLookAlikes } from './look-alike-characters'
import { arrangePieces, CJK, type PdfPiece } from './pdf-columns'

/** A piece of text, which may end its line, or a marker without text. */
export type PdfTextItem = PdfPiece | Pick<TextMarkedContent, 'type'>

const CJK_AT_START = new RegExp(`^${CJK}`, 'u')
const CJK_AT_END = new RegExp(`${CJK}$`, 'u')
/** In letter heights. Kerning stays below it, the narrowest blank above. */
const WORD_GAP = 0.15
/** In letter heights. A raised number stays below it, the next line above. */
const LINE_GAP = 0.7

/**
 * Lines that are spread to the page's width, and words below a long reading, arrive as "他 手 里": a character between
 * blanks tells it. Headings and lists such as "人物：父 母 林远" are no sentences, and keep their blanks.
 */
const SPREAD = new RegExp(
  `(?:^(?![一二三四五六七八九十])|${CJK}\\s)[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}]\\s${CJK}`,
  'u',
)
const BLANKS_INSIDE_CJK = new RegExp(`(?<=${CJK})\\s+(?=${CJK})`, 'gu')
const SENTENCE_MARK = /[。，、！？」』”]/u

/** The text of one page, line by line. A word falls into pieces wherever it has a ligature or changes its font. */
export function extractPdfPageText(items: readonly PdfTextItem[]): string {
  const lines: string[] = []
  let line = ''
  let previous: PdfPiece | undefined
  for (const item of arrangePieces(items.filter((item) => 'str' in item))) {
    const fragment = item.str.replace(/\s+/gu, ' ').trim()
    line += previous && standsApart(previous, item) && needsSpace(line, fragment) ? ` ${fragment}` : fragment
    if (item.str !== '') previous = item
    if (!item.hasEOL || line === '') continue
    lines.push(line)
    line = ''
  }
  if (line !== '') lines.push(line)
  return replaceLookAlikes(lines.map(closeUp).join('\n'))
}

const closeUp = (line: string) => (SENTENCE_MARK.test(line) && SPREAD.test(line) ? line.replace(BLANKS_INSIDE_CJK, '') : line)

function standsApart(previous: PdfPiece, next: PdfPiece): boolean {
  if (/\s/u.test(previous.str.slice(-1) + next.str.slice(0, 1))) return true
  const [a = 1, b = 0, c = 0, d = 1, x = 0, y = 0] = previous.transform as number[]
  const [nextX = 0, nextY = 0] = (next.transform as number[]).slice(4)
  // Measured in the direction of the writing, which a turned page turns too.
  const [scale, height] = [Math.hypot(a, b), Math.hypot(c, d)]
  const gap = ((nextX - x) * a + (nextY - y) * b) / scale - previous.width
  const shift = ((nextY - y) * a - (nextX - x) * b) / scale
  return gap > WORD_GAP * height || gap < -height || Math.abs(shift) > LINE_GAP * height
}

function needsSpace(line: string, fragment: string): boolean {
  if (line === '' || fragment === '') return false
  if (/^[,.;:!?，。；：！？、）】》]/u.test(fragment) || /[（【《]$/u.test(line.slice(-1))) return false
  return !(CJK_AT_END.test(line.slice(-2)) && CJK_AT_START.test(fragment))
}
