import { expect, test } from 'vitest'
import { extractPdfPageText } from './pdf-page-text'
import { readPdfText } from './pdf-text'
import { createSamplePdf } from './sample-pdf'

const read = (bytes: Uint8Array) => readPdfText(new Uint8Array(bytes))

test('blank pages count, but leave no gap', async () => {
  expect(await read(createSamplePdf(['第一章', '', '雨夜 lamp']))).toEqual({ text: '第一章\n\n雨夜 lamp', pageCount: 3 })
})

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
  {
    name: 'keeps a word whole whose pieces touch',
    fragments: ['The o', 'ﬀ', 'icer', ' ', 'of “', 'Rain', '”'],
    gap: 0,
    text: 'The officer of “Rain”',
  },
]
for (const { name, fragments, gap = 3, text } of pages) {
  test(`a page ${name}`, () => {
    const items = fragments.map((str, index) => ({
      str: str.replace('\n', ''),
      hasEOL: str === '\n',
      transform: [12, 0, 0, 12, index * (40 + gap), 700],
      width: 40,
    }))
    expect(extractPdfPageText([{ type: 'beginMarkedContent' }, ...items])).toBe(text)
  })
}
