import type { TextItem, TextMarkedContent } from 'pdfjs-dist/types/src/display/api'

/** A piece of text, which may end its line, or a marker without text. */
export type PdfTextItem = Pick<TextItem, 'str' | 'hasEOL'> | Pick<TextMarkedContent, 'type'>

/** Characters that stand side by side without blanks. */
const CJK = '[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\u3000-\\u303F\\uFF01-\\uFFEF“”‘’…—]'
const CJK_AT_START = new RegExp(`^${CJK}`, 'u')
const CJK_AT_END = new RegExp(`${CJK}$`, 'u')
/** Some fonts name their characters by look-alikes: "⼈" for "人", "ﬁ" for "fi". */
const LOOK_ALIKES = /[\u2E9F\u2EF3\u2F00-\u2FD5\uF900-\uFAFF\uFB00-\uFB06]/gu

/** The text of one page, line by line. */
export function extractPdfPageText(items: readonly PdfTextItem[]): string {
  const lines: string[] = []
  let line = ''
  for (const item of items) {
    if (!('str' in item)) continue
    const fragment = item.str
      .replace(LOOK_ALIKES, (character) => character.normalize('NFKC'))
      .replace(/\s+/gu, ' ')
      .trim()
    line += needsSpace(line, fragment) ? ` ${fragment}` : fragment
    if (!item.hasEOL || line === '') continue
    lines.push(line)
    line = ''
  }
  if (line !== '') lines.push(line)
  return lines.join('\n')
}

function needsSpace(line: string, fragment: string): boolean {
  if (line === '' || fragment === '') return false
  if (/^[,.;:!?，。；：！？、）】》]/u.test(fragment) || /[（【《]$/u.test(line.slice(-1))) return false
  return !(CJK_AT_END.test(line.slice(-2)) && CJK_AT_START.test(fragment))
}
