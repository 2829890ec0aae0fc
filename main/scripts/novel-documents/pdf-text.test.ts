/*
 * Checks the PDF reader at two levels: whole sample files go through pdf.js to show the joined
 * text and the failure codes, while single pages are lists of text pieces with made-up places, so
 * that spacing, line ends, columns and readings are tested without a file.
 */
import { expect, test } from 'vitest'
import { extractPdfPageText } from './pdf-page-text'
import { readPdfText } from './pdf-text'
import { createSamplePdf } from './sample-pdf'

/**
 * pdf.js takes no Node `Buffer`, so the bytes are copied into a plain `Uint8Array`.
 */
const read = (bytes: Uint8Array) => readPdfText(new Uint8Array(bytes))

test('blank pages count, but leave no gap', async () => {
  expect(await read(createSamplePdf(['第一章', '', '雨夜 lamp']))).toEqual({ text: '第一章\n\n雨夜 lamp', pageCount: 3 })
})

/**
 * Both hex strings hold 32 bytes, the length this handler needs, but don't fit an empty password,
 * so opening asks for one.
 */
const ENCRYPTION = `/Encrypt << /Filter /Standard /V 1 /R 2 /P -4 /O <${'ab'.repeat(32)}> /U <${'cd'.repeat(32)}> >> /ID [<00> <00>]`
const faults = [
  { name: 'with a password', bytes: createSamplePdf([''], ENCRYPTION), code: 'encrypted_pdf' },
  { name: 'that is none', bytes: Buffer.from('novel'), code: 'pdf_parse_failed' },
  { name: 'with more pages than a library', bytes: createSamplePdf(Array(5001).fill('')), code: 'file_too_large' },
]
for (const { name, bytes, code } of faults) {
  test(`a PDF ${name} is refused`, async () => expect(await read(bytes)).toMatchObject({ code }))
}

const pages = [
  { name: 'joins Chinese without blanks', fragments: ['雨夜', '来客', '𠮷野'], text: '雨夜来客𠮷野' },
  { name: 'puts blanks around words', fragments: ['An', ' old  lamp', '在', '灯'], text: 'An old lamp 在灯' },
  { name: 'puts none before punctuation and inside brackets', fragments: ['lamp', ', key', '（', 'a', '）'], text: 'lamp, key （a）' },
  { name: 'ends lines where the page does', fragments: ['a', '\n', '', '\n', 'b', '\n'], text: 'a\nb' },
  { name: 'reads look-alikes as what they mean', fragments: ['⼈', 'ﬁre，'], text: '人 fire，' },
  { name: 'reads radicals as characters', fragments: ['⻢⻋', '⻓⻔', '窗⼾'], text: '马车长门窗户' },
  { name: 'closes up a line that fills its width', fragments: ['叫 Ada 的 人。 他手 里 拿 着 旧书'], text: '叫 Ada 的人。他手里拿着旧书' },
  { name: 'closes up a word below a long reading', fragments: ['少 年は、歩いた'], text: '少年は、歩いた' },
  { name: 'keeps the blanks of headings and lists', fragments: ['序 灯塔', '\n', '人物：父 母 林远'], text: '序 灯塔\n人物：父 母 林远' },
  {
    name: 'keeps a word whole whose pieces touch',
    fragments: ['The o', 'ﬀ', 'icer', ' ', 'of “', 'Rain', '”'],
    gap: 0,
    text: 'The officer of “Rain”',
  },
]
for (const { name, fragments, gap = 3, text } of pages) {
  test(`a page ${name}`, () => {
    // Letters are 12 high, so a blank needs a gap above 0.15 × 12 = 1.8. The usual gap of 3 parts
    // the pieces, and 0 makes them touch.
    const items = fragments.map((str, index) => ({
      str: str.replace('\n', ''),
      hasEOL: str === '\n',
      transform: [12, 0, 0, 12, index * (40 + gap), 700],
      width: 40,
    }))
    expect(extractPdfPageText([{ type: 'beginMarkedContent' }, ...items])).toBe(text)
  })
}

/** As word processors and browsers write them: what stands where, in which size. */
const place = (str: string, x: number, y: number, size = 12) => ({
  ...{ str, hasEOL: true, width: str.length * size, transform: [size, 0, 0, size, x, y] },
})

test('a vertical page is read column by column, with plain marks and without the readings of its words', () => {
  const column = (text: string, x: number, size = 12, top = 500) =>
    Array.from(text, (str, index) => place(str, x, top - index * size, size))
  const name = { str: 'Mei', hasEOL: false, width: 18, transform: [0, -12, 12, 0, 302, 438] }
  // The columns at 324 and 320 are read as one, since 4 is within 0.75 × 12 = 9, while 300 lies 20
  // away and starts another. The small kana stand 16 beside their word, between 6 and 20.4, and
  // are left out.
  const items = [
    ...column('ハルは', 324),
    ...column('とうだい', 336, 6, 466),
    ...column('灯台の扉を開けた︒', 320, 12, 464),
    ...column('﹁誰か︑', 300),
    place(' ', 312, 452),
    name,
    ...column('か？﹂', 300, 12, 418),
  ]
  expect(extractPdfPageText(items)).toBe('ハルは灯台の扉を開けた。\n「誰か、Meiか？」')
})

test('a font for vertical lines gives a column at once', () => {
  // One piece spans its column, so `height` is the run's length: 12 characters give 144, far above
  // the 18 beyond which a piece counts as vertical.
  const run = (str: string, x: number, y: number, size = 12) => ({ ...place(str, x, y, size), width: size, height: str.length * size })
  const items = [run('ハルは灯台の扉を開けた︒', 378, 700), run('とうだい', 387, 664, 6), run('﹁誰か︖﹂', 356, 700)]
  expect(extractPdfPageText(items)).toBe('ハルは灯台の扉を開けた。\n「誰か？」')
})

test('readings above words neither stand in the text nor break its lines, and small notes stay', () => {
  // Every piece claims to end its line, but once the reading is gone the places decide: the two at
  // 500 join, and the note, 20 lower, starts a new line. It stays because it isn't all kana.
  const items = [place('ハルは', 50, 500), place('とうだい', 86, 514, 6), place('灯台に着いた。', 86, 500), place('注：灯台', 50, 480, 6)]
  expect(extractPdfPageText(items)).toBe('ハルは灯台に着いた。\n注：灯台')
})
