import { mkdirSync, mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { strToU8, zipSync } from 'fflate'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { parseNovelDocument } from './novel-document'
import { createSamplePdf } from './sample-pdf'

const MEGABYTE = 1024 * 1024

let folder: string
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'tovan-novel-'))))
afterEach(() => rmSync(folder, { recursive: true }))

function write(name: string, content: string | Uint8Array): string {
  writeFileSync(join(folder, name), content)
  return join(folder, name)
}

describe('a plain text', () => {
  const cases = [
    { name: 'in UTF-8', bytes: Buffer.from('\uFEFF雨夜\r\n') },
    { name: 'in UTF-16', bytes: Buffer.from('\uFEFF雨夜', 'utf16le') },
    { name: 'in GB18030', bytes: Buffer.from([0xd3, 0xea, 0xd2, 0xb9]) },
  ]
  for (const { name, bytes } of cases) {
    test(`${name} is read`, async () => {
      expect(await parseNovelDocument(write('Novel.MARKDOWN', bytes))).toEqual({
        text: '雨夜',
        fileName: 'Novel.MARKDOWN',
        format: 'md',
        mimeType: 'text/markdown',
        sizeBytes: bytes.length,
        warnings: [],
      })
    })
  }
})

describe('a text that a program wrote without Unicode is read', () => {
  const cases = [
    { encoding: 'Shift_JIS', hex: '836e838b81758d7382b182a481428176', text: 'ハル「行こう。」' },
    { encoding: 'EUC-JP', hex: 'a5cfa5eba1d6b9d4a4b3a4a6a1a3a1d7', text: 'ハル「行こう。」' },
    { encoding: 'Big5', hex: 'a54cbba1a141aaf9b67da446a143', text: '他說，門開了。' },
    { encoding: 'Windows-1252', hex: '93446f6e927420676f97697492732074686520636166e92e94', text: '“Don’t go—it’s the café.”' },
  ]
  for (const { encoding, hex, text } of cases) {
    test(`as ${encoding}`, async () => {
      expect((await parseNovelDocument(write('a.txt', Buffer.from(hex, 'hex')))).text).toBe(text)
      const late = Buffer.concat([Buffer.from('x'.repeat(200_000)), Buffer.from(hex, 'hex')])
      expect((await parseNovelDocument(write('b.txt', late))).text.slice(200_000)).toBe(text)
    })
  }
})

test.each([
  { encoding: 'utf-8', story: Buffer.from('雨夜，陈伯推开门：“进屋吧。”'.repeat(50)) },
  { encoding: 'utf-8', story: Buffer.from('Elle posa la clé près de la fenêtre fermée. Où était-il ? À la gare. '.repeat(9)) },
  { encoding: 'gb18030', story: Buffer.from('d3ead2b9a3acb3c2b2aecdc6bfaac3c5a1a3'.repeat(50), 'hex') },
])('one damaged byte of a story in $encoding costs no more than its character', async ({ encoding, story }) => {
  const whole = new TextDecoder(encoding).decode(story).trim()
  const broken = Buffer.from(story)
  broken[story.findIndex((byte, place) => place > story.length / 2 && byte > 0x7f)] = 0xff
  for (const bytes of [
    broken,
    story.subarray(
      0,
      story.findLastIndex((byte) => byte > 0x7f),
    ),
  ]) {
    const { text } = await parseNovelDocument(write('a.txt', bytes))
    const place = text.indexOf('\uFFFD')
    expect([text.slice(0, place), text.slice(place + 4, place + 90)]).toEqual([
      whole.slice(0, place),
      expect.toSatisfy((rest: string) => whole.includes(rest), 'the rest of the story'),
    ])
  }
})

describe('a Word document', () => {
  // With a deletion that waits for approval, a footnote and a link.
  const sample = join(import.meta.dirname, 'sample.doc')
  const text = '第一章 雨夜\n陈伯推开木门：“进屋吧。”\nA lamp for €5, see the list.'

  test('of Word 97 gives its body text', async () => {
    expect(await parseNovelDocument(sample)).toMatchObject({ text, format: 'doc', warnings: ['doc_layout_not_preserved'] })
  })

  /** The sample with other bytes where these words begin. */
  function overwrite(words: string, bytes: Buffer): Buffer {
    const document = readFileSync(sample)
    bytes.copy(document, document.indexOf(words, 0, 'utf16le'))
    return document
  }

  test('keeps a word that carries its pronunciation, and finds its streams in any case', async () => {
    const link = ' HYPERLINK "http://example.org/"\x01\x14the list'
    const document = overwrite(link, Buffer.from(String.raw`EQ \* jc2 \o\ad(\s\up 9(とうきょう),東京)`.padEnd(link.length), 'utf16le'))
    document.write('worddocument', document.indexOf('WordDocument', 0, 'utf16le'), 'utf16le')
    expect((await parseNovelDocument(write('a.doc', document))).text).toBe(text.replace('the list', '東京'))
  })

  test('keeps the quotation marks and dashes of one-byte text', async () => {
    const document = overwrite('第一章', Buffer.from('\x93Don\x92t go,\x94 she\x97\x85', 'latin1'))
    // The table of pieces has one entry, which tells where its text lies and how wide its characters are.
    const place = document.indexOf(Buffer.from([2, 16, 0, 0, 0])) + 15
    document.writeUInt32LE(0x40000000 | (document.readUInt32LE(place) * 2), place)
    expect((await parseNovelDocument(write('a.doc', document))).text).toMatch(/^“Don’t go,” she—…/u)
  })

  test('reads an inserted symbol by its font', async () => {
    const document = overwrite('老旧的', Buffer.from('(((', 'utf16le'))
    // In the place of the run's deletion: a symbol of the second font, which is Symbol.
    Buffer.from([0x09, 0x6a, 1, 0, 0xb0, 0xf0]).copy(document, document.indexOf(Buffer.from([0x00, 0x08, 0x01])))
    expect((await parseNovelDocument(write('a.doc', document))).text).toContain('推开°°°木门')
  })

  test('keeps emoji and the characters of the font Symbol', async () => {
    const emoji =
      '<mc:Choice><w16se:symEx w16se:font="Segoe UI Emoji" w16se:char="1F60A"/></mc:Choice><mc:Fallback><w:t>😊</w:t></mc:Fallback>'
    const file = write('a.docx', createDocx(`<w:p><w:t>160</w:t><w:sym w:font="Symbol" w:char="F0B0"/><w:t>C</w:t>${emoji}</w:p>`))
    expect((await parseNovelDocument(file)).text).toBe('160°C😊')
  })

  test('whose parts run in circles is refused', async () => {
    const document = readFileSync(sample)
    const firstSector = document.readUInt32LE(48)
    const table = (document.readUInt32LE(76) + 1) * 512
    document.writeUInt32LE(firstSector, table + (firstSector + 1) * 4)
    await expect(parseNovelDocument(write('a.doc', document))).rejects.toMatchObject({ code: 'doc_parse_failed' })
  })

  test('has no hidden text in its story', async () => {
    const run = (text: string, format = '') => `<w:r><w:rPr>${format}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`
    const hiddenEnd = '<w:pPr><w:rPr><w:vanish/></w:rPr></w:pPr>'
    const shownAgain = '<w:rPrChange><w:rPr><w:vanish/></w:rPr></w:rPrChange>'
    const body = `<w:p>${run('Rain fell.')}${run(' CUT THIS.', '<w:vanish/>')}${run(' A door opened.')}</w:p>
      <w:p>${hiddenEnd}${run('Editor: too slow.', '<w:vanish/>')}</w:p><w:p>${run('The ', '<w:vanish w:val="0"/>')}${run('end.', shownAgain)}</w:p>`
    expect((await parseNovelDocument(write('a.docx', createDocx(body)))).text).toBe('Rain fell. A door opened.\nThe end.')
    const inBox = `<w:txbxContent><w:p>${run('A letter.')}</w:p><w:p>${hiddenEnd}${run('Signed.')}</w:p></w:txbxContent>`
    const cells = ['Left.', 'Right.'].map((text) => `<w:tc><w:p>${hiddenEnd}${run(text)}</w:p></w:tc>`).join('')
    const nested = `<w:p>${hiddenEnd}<w:r>${inBox}</w:r>${run('Rain ')}</w:p><w:p>${run('fell.')}</w:p><w:tbl><w:tr>${cells}</w:tr></w:tbl>`
    expect((await parseNovelDocument(write('b.docx', createDocx(nested)))).text).toBe('A letter.\nSigned.\nRain fell.\nLeft.\nRight.')

    const document = readFileSync(sample)
    // The run that waits for its deletion is hidden instead.
    const place = document.indexOf(Buffer.from([0x00, 0x08, 0x01]))
    Buffer.from([0x3c, 0x08, 0x01]).copy(document, place)
    expect((await parseNovelDocument(write('a.doc', document))).text).toBe(text)
  })

  test('has no text in its story whose style is hidden', async () => {
    const styles = `<w:styles><w:style w:styleId="Notes"><w:rPr><w:vanish/></w:rPr></w:style>
      <w:style w:styleId="Todo"><w:basedOn w:val="Notes"/></w:style></w:styles>`
    const styled = (name: string, text: string) => `<w:p><w:pPr><w:pStyle w:val="${name}"/></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`
    const mark = '<w:r><w:rPr><w:rStyle w:val="Notes"/></w:rPr><w:t>Check.</w:t></w:r>'
    const body = `${styled('Title', 'Rain')}${styled('Todo', 'Pay the printer.')}<w:p><w:r><w:t>A door opened.</w:t></w:r>${mark}</w:p>`
    expect((await parseNovelDocument(write('a.docx', createDocx(body, { 'word/styles.xml': styles })))).text).toBe('Rain\nA door opened.')
  })

  test('gives each text once, without pronunciations', async () => {
    const body = `<w:p><w:pPr><w:tabs><w:tab w:pos="1"/></w:tabs></w:pPr><w:r><w:t xml:space="preserve">雨 &amp; 夜</w:t><w:tab/><w:t>1</w:t></w:r></w:p><w:p/>
      <w:p><w:moveFrom><w:r><w:t>搬走</w:t></w:r></w:moveFrom><w:r><w:ruby><w:rt><w:r><w:t>dēng</w:t></w:r></w:rt><w:rubyBase><w:r><w:t>灯</w:t></w:r></w:rubyBase></w:ruby>
        <mc:AlternateContent><mc:Choice><w:txbxContent><w:p><w:r><w:t>信</w:t></w:r></w:p></w:txbxContent></mc:Choice><mc:Fallback><w:t>信</w:t></mc:Fallback></mc:AlternateContent>
        <w:t>亮</w:t><w:br/><w:delText>灭</w:delText><w:t>了</w:t></w:r></w:p>`
    const file = write('a.docx', createDocx(`<w:document><w:body>${body}</w:body></w:document>`))
    expect((await parseNovelDocument(file)).text).toBe('雨 & 夜\t1\n\n信\n灯亮\n了')
  })
})

test('a PDF is read with its pages', async () => {
  const file = write('a.pdf', createSamplePdf(['雨夜']))
  expect(await parseNovelDocument(file)).toMatchObject({ text: '雨夜', pageCount: 1, warnings: ['pdf_layout_not_preserved'] })
})

describe('a document is refused', () => {
  const cases = [
    { name: 'of another format, whether it exists or not', path: () => join(folder, 'a.rtf'), code: 'unsupported_format' },
    { name: 'that is missing', path: () => join(folder, 'a.txt'), code: 'read_failed' },
    { name: 'that is a folder', path: () => mkdirSync(join(folder, 'a.txt'), { recursive: true }) ?? '', code: 'read_failed' },
    { name: 'in no known encoding', path: () => write('a.txt', Buffer.from([0x61, 0xff, 0xff])), code: 'read_failed' },
    { name: 'that is blank', path: () => write('a.txt', ' \r\n'), code: 'empty_text' },
    { name: 'that holds a library', path: () => write('a.txt', 'a'.repeat(5_000_001)), code: 'file_too_large' },
    {
      name: 'of endless empty paragraphs',
      path: () => write('a.docx', createDocx(`<w:p><w:t>${' '.repeat(99)}</w:t></w:p>`.repeat(60_000))),
      code: 'file_too_large',
    },
    { name: 'that is damaged', path: () => write('a.doc', Buffer.alloc(600, 'ÐÏ\x11à¡±\x1aá', 'latin1')), code: 'doc_parse_failed' },
  ]
  for (const { name, path, code } of cases) {
    test(name, async () => expect(parseNovelDocument(path())).rejects.toMatchObject({ code }))
  }

  test('that is larger than its format may be, without being read', async () => {
    const file = write('a.md', '')
    truncateSync(file, 20 * MEGABYTE + 1)
    await expect(parseNovelDocument(file)).rejects.toMatchObject({ code: 'file_too_large' })
  })
})

function createDocx(document: string, parts: Record<string, string> = {}): Uint8Array {
  return zipSync({
    '_rels/.rels': strToU8('<Relationships><Relationship Type="x/officeDocument" Target="/word/document2.xml"/></Relationships>'),
    'word/document2.xml': strToU8(document),
    ...Object.fromEntries(Object.entries(parts).map(([path, text]) => [path, strToU8(text)])),
  })
}
