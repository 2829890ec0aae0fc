/*
 * Checks how the bytes of CSV and XLSX files become rows, a header and a suggested mapping, and
 * which error code a bad file gets. The inputs are built in memory and mostly go through two short
 * helpers, one for each format. The later tests cover what follows reading: naming headers,
 * choosing the header row, deciding whether to ask a model and merging its columns with the
 * user's.
 */
import { strToU8, zipSync } from 'fflate'
import { describe, expect, test } from 'vitest'
import { createSampleWorkbook, createTextWorkbook } from './sample-workbook'
import { resolveHeaderField } from './spreadsheet-headers'
import {
  getScriptSpreadsheetMappingIssues,
  mergeScriptSpreadsheetColumnMappings,
  parseScriptSpreadsheet,
  previewScriptSpreadsheet,
  shouldAnalyzeScriptSpreadsheetColumns,
} from './storyboard-spreadsheet'

/**
 * A string is encoded as UTF-8, while bytes pass through unchanged, so that the encoding cases can
 * bring their own.
 */
const parseCsv = (text: string | Uint8Array) =>
  parseScriptSpreadsheet({ bytes: typeof text === 'string' ? strToU8(text) : text, fileName: 'plan.csv' })
/**
 * The capitals and the space at the end must not matter: the name is trimmed and lowercased before
 * its ending is read.
 */
const parseWorkbook = (bytes: Uint8Array) => parseScriptSpreadsheet({ bytes, fileName: 'Plan.XLSX ' })

describe('a CSV file', () => {
  // Each text needs a row with at least two filled cells: without a known header a row scores its
  // filled cells minus one, and a best score of 0 ends in missing_headers.
  const cases = [
    { name: 'has quoted commas, quotation marks and line ends', text: 'a,"b, ""c""\r\nd"e,f\n', rows: [['a', 'b, "c"\r\nde', 'f']] },
    { name: 'has quotation marks inside plain cells', text: 'a, "b",5" pipe', rows: [['a', ' "b"', '5" pipe']] },
    {
      name: 'ends its records with any line end',
      text: 'a,b\r\nc,d\re,f\n\ng,h',
      rows: [['a', 'b'], ['c', 'd'], ['e', 'f'], [''], ['g', 'h']],
    },
    { name: 'takes everything behind an open quotation mark as one cell', text: 'a,"b\nc,d', rows: [['a', 'b\nc,d']] },
  ]
  for (const { name, text, rows } of cases) {
    // Blank lines keep their number, so "g,h" is record 5, while a line end at the very end adds
    // no record.
    test(name, () => expect(parseCsv(text).rows).toEqual(rows.map((cells, index) => ({ number: index + 1, cells }))))
  }

  // Counting within one line would mislead: "2;Rain, wind, night;3,5" has three commas but two
  // semicolons, and "2,Sale; corre; cae" has one comma but two semicolons.
  const separators = [
    {
      name: 'semicolons',
      text: 'Shot;Description;Seconds\n1;"Ana enters; sits";2,5\n2;Rain, wind, night;3,5',
      cells: ['1', 'Ana enters; sits', '2,5'],
    },
    { name: 'tabs', text: '镜号\t画面\n1\t雨，夜; 风, 冷', cells: ['1', '雨，夜; 风, 冷'] },
    {
      name: 'semicolons under a title and unknown headers',
      text: 'Mi plan\nPlano;Acción\n1;Ana entra, mira\n2;Sale',
      cells: ['Plano', 'Acción'],
    },
    {
      name: 'commas beside semicolons in its texts',
      text: 'Plan;a;b\nPlano,Acción\n1,Entra; mira\n2,Sale; corre; cae',
      cells: ['Plano', 'Acción'],
    },
  ]
  for (const { name, text, cells } of separators) {
    test(`is read with ${name}`, () => expect(parseCsv(text).rows[1]?.cells).toEqual(cells))
  }

  // A byte order mark must not stay in front of the first cell. The last case breaks off within a
  // character and must still be read as UTF-8, with a replacement character for the broken end.
  const encodings = [
    { name: 'UTF-8', bytes: strToU8('\uFEFF镜号,画面�') },
    { name: 'GB18030', bytes: Uint8Array.of(0xbe, 0xb5, 0xba, 0xc5, 0x2c, 0xbb, 0xad, 0xc3, 0xe6, 0x84, 0x31, 0xa4, 0x37) },
    { name: 'UTF-16', bytes: Uint8Array.from(Buffer.from('\uFEFF镜号,画面�', 'utf16le')) },
    { name: 'UTF-8 that is marked and damaged', bytes: Uint8Array.of(...strToU8('\uFEFF镜号,画面'), 0xe9) },
  ]
  for (const { name, bytes } of encodings) {
    test(`is read as ${name}`, () => expect(parseCsv(bytes).rows[0]?.cells).toEqual(['镜号', '画面�']))
  }

  // The name selects the CSV reader, so the refusal has to come from the content.
  test('that is a workbook with the wrong name is refused', () => {
    expect(() => parseCsv(createTextWorkbook([['画面', '对白']]))).toThrow('invalid_file_type')
  })
})

describe('a workbook', () => {
  test('has its texts under any spelling of their path', () => {
    const others = { 'xl\\SharedStrings.xml': strToU8('<sst><si><t>画面</t></si><si><t>景别</t></si></sst>') }
    const rows = '<row><c r="A1" t="s"><v>0</v></c><c r="B1" t="s"><v>1</v></c></row>'
    expect(parseWorkbook(createSampleWorkbook(rows, { others })).rows[0]?.cells).toEqual(['画面', '景别'])
  })

  test('is read from its first worksheet, cell by cell as stored', () => {
    // The second string joins its two runs without the pronunciation, and the empty third one
    // still takes up a position.
    const sharedStrings = `<si><t>镜号</t></si>
      <si><r><t>画</t></r><r><t xml:space="preserve">面 &amp; 声</t></r><rPh sb="0" eb="1"><t>ガ</t></rPh></si><si/>`
    // D3 points to a shared string that doesn't exist and becomes empty. The cell without a
    // reference has no column and XFE lies one past the last column, so both are dropped. The
    // number &#x110000; is above the highest Unicode character and stays as written.
    const { rows } = parseWorkbook(
      createSampleWorkbook(
        `<!-- <row r="1"/> --><row r="3"><c r="A3" t="s"><v>0</v></c><c r="B3" t="s"><v>1</v></c><c r="D3" t="s"><v>9</v></c></row>
        <row r="4"/>
        <row><c r="A5"><f>1&lt;2</f><v>2.5</v></c><c r="B5" t="b"><v>1</v></c><c><v>lost</v></c>
          <c r="C5" t="str"><f>A1</f><v>a_x000D_&#10;b&#x41;&#x110000;</v></c><c r="XFE5"><v>9</v></c>
          <c r="AA5" t="inlineStr"><is><t>x</t><t><![CDATA[<y>]]></t></is></c></row>`,
        { sharedStrings },
      ),
    )
    // Entries list only the columns that exist, which tells the absent C3 from the empty D3.
    expect(rows.map(({ number, cells }) => [number, Object.entries(cells)])).toEqual([
      [
        3,
        [
          ['0', '镜号'],
          ['1', '画面 & 声'],
          ['3', ''],
        ],
      ],
      [4, []],
      [
        3,
        [
          ['0', '2.5'],
          ['1', '1'],
          ['2', 'a\r\nbA&#x110000;'],
          ['26', 'x<y>'],
        ],
      ],
    ])
  })

  const shots = createTextWorkbook([['画面'], ['雨夜']])
  // The spaces compress to very little, so the file passes the size check on its own bytes and
  // fails only at the 64 MiB limit for unpacked data.
  const bomb = createSampleWorkbook('<row/>', { sharedStrings: ' '.repeat(65 * 1024 * 1024) })
  // The shared text of 900,000 characters is counted anew for each cell that uses it: 22 cells
  // make 19.8 million, and the 23rd passes the limit of 20 million. The file without a header has
  // one filled cell in each row, which scores 0.
  const faults = [
    { name: 'that needs a password', bytes: Uint8Array.from([0xd0, 0xcf, 0x11, 0xe0, ...Array(4096).fill(0)]), code: 'invalid_archive' },
    { name: 'that breaks off', bytes: shots.subarray(0, -60), code: 'invalid_archive' },
    { name: 'with a wrong byte in it', bytes: flipByte(shots, shots.length >> 1), code: 'invalid_archive' },
    { name: 'that is empty', bytes: new Uint8Array(), code: 'invalid_archive' },
    { name: 'that unpacks to more than its limit', bytes: bomb, code: 'file_too_large' },
    { name: 'that lies about what it unpacks to', bytes: declareSize(bomb, 'xl/sharedStrings.xml', 10), code: 'file_too_large' },
    { name: 'with a book in one cell', bytes: createTextWorkbook([['画面'], ['雨'.repeat(1_000_001)]]), code: 'file_too_large' },
    {
      name: 'whose rows all share one long text',
      bytes: createSampleWorkbook('<row><c r="A1" t="s"><v>0</v></c></row>'.repeat(1000), {
        sharedStrings: `<si><t>${'a'.repeat(900_000)}</t></si>`,
      }),
      code: 'file_too_large',
    },
    { name: 'without a worksheet', bytes: zipSync({ 'word/document.xml': strToU8('<w/>') }), code: 'missing_worksheet' },
    { name: 'without a header', bytes: createTextWorkbook([['Plan'], ['雨夜']]), code: 'missing_headers' },
  ]
  for (const { name, bytes, code } of faults) {
    test(`${name} is refused`, () => expect(() => parseWorkbook(bytes)).toThrow(expect.objectContaining({ code, message: code })))
  }

  test('with a second sheet of any size is read', () => {
    // This entry alone would break the limit if it were unpacked. Its file name doesn't make it
    // the first sheet, because the workbook's relationships decide that.
    const others = { 'xl/worksheets/sheet1.xml': new Uint8Array(65 * 1024 * 1024) }
    expect(parseWorkbook(createSampleWorkbook('<row><c r="A1"><v>画面</v></c></row>', { others })).rows).toHaveLength(1)
  })
})

// Both texts are far below the limit for the file's bytes. The first has 2,100,001 empty cells
// where 2,000,000 are allowed, the second 60,000 filled rows where 50,000 are.
test.each([
  ['cells', ','.repeat(2_100_000)],
  ['rows', 'a\n'.repeat(60_000)],
])('a CSV file of endless %s is refused', (_, text) => {
  expect(() => parseCsv(text)).toThrow('file_too_large')
})

test('other files are refused by their names', () => {
  // The ending needs its dot and must come last. Empty bytes will do, since the name is checked
  // before the content.
  for (const fileName of ['plan.xls', 'plan.csv.txt', 'csv']) {
    expect(() => parseScriptSpreadsheet({ bytes: new Uint8Array(), fileName })).toThrow('invalid_file_type')
  }
})

test('headers name their fields in many wordings', () => {
  const fields = {
    duration: ['时长（秒）', 'Duration (s)', '时长/秒', '生成时长', 'SECONDS', '时间／s', 'Length (sec)', '長さ', '秒+K'],
    shotNumber: ['Shot No.', '分镜', '镜头 编号'],
    visualDescription: ['分镜描述', 'Visual_Description：'],
    dialogue: ['Dialogue (EN)', '对白|旁白', '角色台词', 'セリフ・ナレーション'],
    scene: ['场景描述', '場所'],
  }
  for (const [field, headers] of Object.entries(fields)) expect(headers.map(resolveHeaderField)).toEqual(headers.map(() => field))
  // The first of these is a shot number only together with a further word, as in the list above.
  expect(['镜头', '', '备注'].map(resolveHeaderField)).toEqual([undefined, undefined, undefined])
})

test('a model is asked for the descriptions where their column holds drawings or has no known header', () => {
  const isAsked = (text: string) => shouldAnalyzeScriptSpreadsheetColumns(parseCsv(text).preview)
  // In the first text the drawings column is empty below its header, and in the second no header
  // is known. The last has no data at all, so its header is enough.
  expect(['カット,画面,芝居\n1,,雨の夜。', 'Plano,Acción\n1,Llueve.', '画面,芝居\n雨の夜。,', '画面,芝居'].map(isAsked)).toEqual([
    true,
    true,
    false,
    false,
  ])
})

test('a preview tells what stands below the best header', () => {
  const long = '雨'.repeat(300)
  // Row 3 wins with three named fields against one in row 2. The text below the blank header adds
  // to the five source cells but gets no column, and the blank row 5 isn't counted as data.
  const preview = previewScriptSpreadsheet({
    bytes: createTextWorkbook([
      ['雨夜来客', '', ''],
      ['画面', 'x'],
      ['镜号', '画面', '', '对白', '旁白'],
      ['1', long, '备注'],
      ['', ''],
      ['2', '门'],
    ]),
    fileName: 'a.xlsx',
  })
  expect(preview).toEqual({
    columns: [
      { index: 0, label: '镜号', samples: ['1', '2'] },
      { index: 1, label: '画面', samples: [long.slice(0, 240), '门'] },
      { index: 3, label: '对白', samples: [] },
      { index: 4, label: '旁白', samples: [] },
    ],
    headerRowNumber: 3,
    dataRowCount: 2,
    sourceCellCount: 5,
    suggestedMapping: { shotNumber: 0, visualDescription: 1, dialogue: 3 },
    missingRequiredFields: [],
  })
})

test('without a known header the fullest row is offered', () => {
  // Rows 2 and 3 both score 2, and the first of equals is taken.
  expect(parseCsv('Plan\nA,B,C\n1,2,3\n').preview).toMatchObject({ headerRowNumber: 2, missingRequiredFields: ['visualDescription'] })
})

test('a model only fills what the user left open', () => {
  // Duration is refused column 2, which the user gave to the description. Scene is null and
  // therefore open, so it takes column 1, which is then no longer free for sound.
  const merged = mergeScriptSpreadsheetColumnMappings(
    { visualDescription: 2, scene: null },
    { visualDescription: 0, duration: 2, scene: 1, sound: 1 },
  )
  expect(merged).toEqual({ visualDescription: 2, scene: 1 })
  expect(getScriptSpreadsheetMappingIssues({ dialogue: 1, sound: 1, props: 1, scene: null })).toEqual({
    missingRequiredFields: ['visualDescription'],
    duplicateColumns: [1],
  })
})

/**
 * Flips the lowest bit of one byte in a copy, so the other cases still get the intact workbook.
 */
function flipByte(bytes: Uint8Array, position: number): Uint8Array {
  return bytes.map((byte, index) => (index === position ? byte ^ 1 : byte))
}

/** Changes the unpacked size in the archive's directory. */
function declareSize(bytes: Uint8Array, name: string, size: number): Uint8Array {
  // The copy has a buffer of its own that starts at 0, so positions in the buffer and in the array
  // agree.
  const lying = bytes.slice()
  // A ZIP archive holds each name twice, before the data and in the directory at the end, so the
  // last match is the directory's.
  const nameStart = Buffer.from(lying.buffer).lastIndexOf(name)
  // The fixed part of a directory entry is 46 bytes long and ends where the name starts; the
  // unpacked size is at byte 24 of it, in little-endian order.
  new DataView(lying.buffer).setUint32(nameStart - 46 + 24, size, true)
  return lying
}
