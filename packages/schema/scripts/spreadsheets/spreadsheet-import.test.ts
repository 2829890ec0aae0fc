/*
 * Runs whole sheets through the import and compares the resulting shots, or the error that is
 * thrown. Most sheets are written as rows of text and packed into a workbook by a helper; those
 * that need merged cells, styles, hidden rows or drawings are spelled out as worksheet XML, and a
 * few are plain CSV bytes. The tables of cases hold the rules on numbering, lengths, headings and
 * sums, so a change to one rule often shows in several of them. The last tests cover the preflight
 * and the grouping outcome, which look only at the number of shots and their lengths.
 */
import { strToU8 } from 'fflate'
import { describe, expect, test } from 'vitest'
import { createSampleWorkbook, createTextWorkbook } from './sample-workbook'
import { analyzeScriptSpreadsheetProduction, evaluateScriptSpreadsheetCompression, importScriptSpreadsheet } from './spreadsheet-import'

/**
 * The file name has a dot of its own, so the tests can tell that only the last extension is cut
 * from the title.
 */
const importRows = (rows: string[][], columnMapping?: Parameters<typeof importScriptSpreadsheet>[0]['columnMapping']) =>
  importScriptSpreadsheet({ bytes: createTextWorkbook(rows), fileName: '雨夜.v2.xlsx', locale: 'zh', columnMapping })
/**
 * Each shot is a copy of a really imported one with nothing but its exact length replaced. Sums
 * therefore have to prefer that length over the default in durationSeconds.
 */
const ofLengths = (...lengths: number[]) => ({
  shots: lengths.map((editorialDurationSeconds) => ({ ...importRows([['画面'], ['雨夜']]).shots[0]!, editorialDurationSeconds })),
})

test('each row becomes a shot that says what the row says', () => {
  // A title stands above the header, so the first shot is row 3 of the sheet. The row below it
  // fills only a column without a header and must give no shot, and the last row has no number but
  // still becomes shot 2.
  const script = importRows([
    ['雨夜分镜'],
    ['镜号', '时长', '画面', '景别', '对白', '音效', '', '连续性', '角色'],
    ['01', '2.5秒', '陈伯敲门。木门打开！他走进来。', '中景/平视', '陈伯：借个火。', '', '第3版', '手里仍拿着信', '陈伯'],
    ['', '', '', '', '', '', '只有备注'],
    ['', '6.2', '雨停了', '', '无', '鸟鸣', '', '', ''],
  ])
  // 2.5 s and 6.2 s make the 8.7 s; the rounded lengths, 4 s and 7 s, would make 11 s.
  expect(script).toMatchObject({ title: '雨夜.v2', genre: '表格导入分镜', durationSuggestion: '8.7s', characters: [] })
  expect(script.summary).toBe('从 雨夜.v2.xlsx 导入 2 个镜头。')
  expect(script.shotLinks).toHaveLength(1)
  const [first, second] = script.shots
  // 2.5 s rounds up to 3 s and is then raised to the 4 s minimum of a generation, while the exact
  // length stays beside it.
  expect(first).toMatchObject({
    index: 1,
    durationSeconds: 4,
    editorialDurationSeconds: 2.5,
    speechMode: 'dialogue',
    unitRole: 'editorial_shot',
    directorPlan: { cameraAngle: '平视', openingFrame: '陈伯敲门。', closingFrame: '他走进来；连续性：手里仍拿着信' },
    generationContract: {
      audio: { speech: true, ambience: false, foley: false, music: 'global_post' },
      continuity: { incomingState: '陈伯敲门。', outgoingState: '他走进来；连续性：手里仍拿着信' },
    },
    spreadsheetSource: { sourceUnitId: first?.sourceUnitId, rowNumber: 3 },
  })
  // The first five cells are the columns from number to dialogue. The empty sound cell is left
  // out, so the list goes on with column index 6, whose missing header is replaced by its number
  // counted from one.
  expect(first?.spreadsheetSource?.cells.slice(5)).toEqual([
    { columnIndex: 6, header: 'Column 7', value: '第3版' },
    { columnIndex: 7, header: '连续性', value: '手里仍拿着信', mappedField: 'continuity' },
    { columnIndex: 8, header: '角色', value: '陈伯', mappedField: 'characters' },
  ])
  expect(second).toMatchObject({ index: 2, durationSeconds: 7, editorialDurationSeconds: 6.2, speechMode: 'none' })
  // The sheet's "无" says that nobody speaks, so it must not end up as a spoken line.
  expect(second?.dialogueOrNarration).toBeUndefined()
  expect(second?.generationContract?.audio).toEqual({ speech: false, ambience: true, foley: true, music: 'global_post' })
})

test('a workbook reads as its program shows it: whole numbers, merged cells and a header of two rows', () => {
  const cell = (reference: string, text: string) => `<c r="${reference}" t="inlineStr"><is><t>${text}</t></is></c>`
  // The header spans two rows: D1:E1 is merged above the names of the dialogue and sound columns.
  // The scene in C3:C5 and the line in D3:D5 are merged alike, to show that they are treated
  // differently.
  const bytes = createSampleWorkbook(
    `<row r="1">${cell('A1', '镜号')}${cell('B1', '画面')}${cell('C1', '场景')}${cell('D1', '声音')}</row>
    <row r="2">${cell('D2', '对白')}${cell('E2', '音效')}</row>
    <row r="3"><c r="A3"><v>1.0</v></c>${cell('B3', '门开了')}${cell('C3', '茶馆')}${cell('D3', '“谁？”')}</row>
    <row r="4"><c r="A4"><v>2.0</v></c>${cell('B4', '他走进来')}</row><row r="5"/>
    ${['A1:A2', 'B1:B2', 'C1:C2', 'D1:E1', 'C3:C5', 'D3:D5'].map((range) => `<mergeCell ref="${range}"/>`).join('')}`,
  )
  const { shots } = importScriptSpreadsheet({ bytes, fileName: 'a.xlsx', locale: 'zh' })
  // The second shot inherits the scene of the merged cell but not the spoken line, which belongs
  // to the first row alone. Row 5 is empty and gives no shot, although both merged cells reach
  // over it.
  expect(shots.map(({ index, dialogueOrNarration, directorPlan }) => [index, dialogueOrNarration, directorPlan?.sceneLocation])).toEqual([
    [1, '“谁？”', '茶馆'],
    [2, undefined, '茶馆'],
  ])
})

describe('between the shots stand', () => {
  // Puts each shot on one line. Its last part is the header of the scene cell, which shows that a
  // scene taken from a heading is also listed among the source cells.
  const importShots = (...rows: string[][]) =>
    importRows(rows).shots.map(({ index, visualDescription, directorPlan, spreadsheetSource }) =>
      [
        index,
        visualDescription,
        directorPlan?.sceneLocation,
        spreadsheetSource?.cells.find(({ mappedField }) => mappedField === 'scene')?.header,
      ].join('|'),
    )
  // In the first case the number 1 is accepted a second time because a heading stands above it,
  // and the second heading clears the scene. In the second case a filled location cell beats the
  // heading. In the third, "Total" is the picture of a row numbered 2 and stays a shot, while 5.5
  // is left out for being 2.5 + 3; a named sum goes even when its value doesn't match, as 1分06秒
  // doesn't.
  const cases = [
    {
      name: 'headings, which tell the scene, and numbers that begin anew',
      rows: [
        ['镜号', '时长', '画面'],
        ['【场景一】老茶馆', '6.5秒'],
        ['1', '2.5', '门开了'],
        ['2', '4', '他坐下'],
        ['第二幕'],
        ['镜号', '时长', '画面'],
        ['1', '3', '雨停了'],
      ],
      shots: ['1|门开了|【场景一】老茶馆|场景', '2|他坐下|【场景一】老茶馆|场景', '3|雨停了||'],
    },
    {
      name: 'headings over a column that tells some scenes itself',
      rows: [['Description', 'Location'], ['Scene 1'], ['Rain.', ''], ['', 'INT. TEA HOUSE'], ['A door.', ''], ['A hill.', 'Hill']],
      shots: ['1|Rain.|Scene 1|Location', '2|A door.|INT. TEA HOUSE|Location', '3|A hill.|Hill|Location'],
    },
    {
      name: 'sums, named or not',
      rows: [
        ['镜号', '画面', '时长'],
        ['1', '门开了', '2.5'],
        ['2', 'Total', '3'],
        ['', '', '5.5'],
        ['', '', `0'05.5"`],
        ['小计：', '', '5.5秒'],
        ['', '总时长', '1分06秒'],
        ['共2个镜头', '', '7.2E-4'],
      ],
      shots: ['1|门开了||', '2|Total||'],
    },
  ]
  for (const { name, rows, shots } of cases) test(name, () => expect(importShots(...rows)).toEqual(shots))
})

// Under the first header "2+12" is 2 s and 12 of 24 frames, thus 2.5 s. "0:02:24" comes to 2.96 s,
// which is 2 s and 24 of 25 frames. "0:00:20" stays 20 s, as both lengths of that sheet fit a shot
// when read as clock times.
test.each([
  { header: '秒', cells: ['2+12', '3', '0+18', '２秒６コマ'], lengths: [2.5, 3, 0.75, 2.25] },
  { header: '尺（秒+コマ）', cells: ['2+12', `0'05"`, '0分4秒'], lengths: [2.5, 5, 4] },
  { header: '尺', cells: ['0:01:00', '0:02:12', '0:00:18', '3秒'], lengths: [1, 2.5, 0.75, 3] },
  { header: '时长', cells: ['0:04:00', '0:02:24'], lengths: [4, 2.96] },
  { header: 'Duration', cells: ['0:00:20', '0:00:12'], lengths: [20, 12] },
  { header: '时长/秒', cells: ['约4秒', '3秒左右', '～2.5s'], lengths: [4, 3, 2.5] },
  { header: 'Dur.', cells: [':05', 'about 4 sec.', 'ca. 2,5 s'], lengths: [5, 4, 2.5] },
  { header: 'SEC', cells: ['00:04', '0:00:05', '5 sec', '2"', '1.5″', '2,5 Seconds'], lengths: [4, 5, 5, 2, 1.5, 2.5] },
])('lengths are read as people write them under "$header"', ({ header, cells, lengths }) => {
  const { shots } = importRows([['画面', header], ...cells.map((cell) => ['雨夜', cell])])
  expect(shots.map(({ editorialDurationSeconds }) => editorialDurationSeconds)).toEqual(lengths)
})

test('a minute among lengths in hours, minutes and seconds is too long for a shot', () => {
  // Frames are no way out here: at 24 a second, the four frames of "0:00:04" would last about 0.17
  // s, less than the minimum of 0.5 s. So the clock reading holds, and its 60 s exceed the maximum
  // of 30 s.
  const lengths = ['0:00:04', '0:01:00'].map((cell) => [cell, '雨夜'])
  expect(() => importRows([['时长', '画面'], ...lengths])).toThrow(expect.objectContaining({ code: 'invalid_duration', detail: '0:01:00' }))
})

test('a length typed as "00:04" is stored as a time of day, and read as it is shown', () => {
  // A cell's s attribute counts the entries of cellXfs from zero, so 1 means format 20 and 2 means
  // format 164. The entry in cellStyleXfs is there to catch a reader that counts it too.
  const styles = `<styleSheet><numFmts><numFmt numFmtId="164" formatCode="mm:ss;@"/><numFmt numFmtId="165" formatCode="m/d h:mm"/></numFmts>
    <cellStyleXfs><xf numFmtId="20"/></cellStyleXfs><cellXfs><xf numFmtId="0"/><xf numFmtId="20"/><xf numFmtId="164"><alignment/></xf></cellXfs></styleSheet>`
  const row = (number: number, style: number, value: string) =>
    `<row r="${number}"><c r="A${number}" t="inlineStr"><is><t>雨夜</t></is></c><c r="B${number}" s="${style}"><v>${value}</v></c></row>`
  const header = `<row r="1"><c r="A1" t="inlineStr"><is><t>画面</t></is></c><c r="B1" t="inlineStr"><is><t>时长</t></is></c></row>`
  // Below the shots their sum, "01:00".
  const sum = `<row r="6"><c r="B6" s="2"><v>${60 / 86_400}</v></c></row>`
  // The first value is 240 s as a part of a day, yet its format shows hours and minutes, "0:04",
  // which has to be read as 4 s. The second is 5 s shown as "00:05". Together with the plain 21
  // and 30 they make the 60 s of the sum row.
  const rows = header + row(2, 1, '2.7777777777777779E-3') + row(3, 2, '5.7870370370370373E-5') + row(4, 0, '21') + row(5, 0, '30') + sum
  const bytes = createSampleWorkbook(rows, { others: { 'xl/styles.xml': strToU8(styles) } })
  const { shots } = importScriptSpreadsheet({ bytes, fileName: 'a.xlsx', locale: 'zh' })
  expect(shots.map(({ editorialDurationSeconds }) => editorialDurationSeconds)).toEqual([4, 5, 21, 30])
})

test.each([
  { name: 'keep their numbers', numbers: ['1', '2', '3', '4'] },
  { name: 'are left out of the count', numbers: ['1', '2', '2', '3'] },
])('hidden rows become no shots, whether they $name', ({ numbers }) => {
  // The second data row is hidden in both cases. With 1, 2, 3, 4 the count that includes hidden
  // rows fits; with 1, 2, 2, 3 the one that passes over them does.
  const cell = (reference: string, text: string) => `<c r="${reference}" t="inlineStr"><is><t>${text}</t></is></c>`
  const rows = numbers.map(
    (number, index) =>
      `<row r="${index + 2}"${index === 1 ? ' hidden="1"' : ''}>${cell(`A${index + 2}`, number)}${cell(`B${index + 2}`, `Shot ${index}`)}</row>`,
  )
  const bytes = createSampleWorkbook(`<row r="1">${cell('A1', '镜号')}${cell('B1', '画面')}</row>${rows.join('')}`)
  const { shots } = importScriptSpreadsheet({ bytes, fileName: 'a.xlsx', locale: 'zh' })
  // The shots are numbered without a gap, so the row that the sheet calls 4 may become shot 3.
  expect(shots.map(({ index, visualDescription }) => [index, visualDescription])).toEqual([
    [1, 'Shot 0'],
    [2, 'Shot 2'],
    [3, 'Shot 3'],
  ])
  // A storyboard's own workbook, in which somebody has set a filter.
  const own = { bytes, fileName: 'a.xlsx', locale: 'zh', isOwnWorkbook: true } as const
  // With the flag set, hiding has no effect and the filtered row is a shot again.
  if (numbers[3] === '4') expect(importScriptSpreadsheet(own).shots).toHaveLength(4)
})

describe('in the studio’s own workbook', () => {
  // The numbers in the sheet only have to be in order; the result is counted anew from 1.
  const read = (numbers: string[]) => {
    const bytes = createTextWorkbook([['镜号', '画面'], ...numbers.map((number, at) => [number, `Shot ${at}`])])
    return importScriptSpreadsheet({ bytes, fileName: 'a.xlsx', locale: 'zh', isOwnWorkbook: true }).shots.map(({ index }) => index)
  }
  // An empty number is passed over, an equal one may follow, and gaps are allowed.
  test.each([
    { name: 'added without a number', numbers: ['1', '', '2', '3'] },
    { name: 'copied with its number', numbers: ['1', '2', '2', '3'] },
    { name: 'deleted', numbers: ['2', '3', '5', '6'] },
  ])('a row that was $name leaves the others their numbers', ({ numbers }) => expect(read(numbers)).toEqual([1, 2, 3, 4]))

  // In each list a number is lower than the one above it, so the place and the number of the row
  // contradict each other.
  test.each([[['1', '3', '2']], [['2', '3', '1']], [['1', '4', '3']]])('a row that was moved with its number is refused: %j', (numbers) =>
    expect(() => read(numbers)).toThrow('invalid_shot_number'),
  )
})

test('all rows that have to be mended are told at once', () => {
  const rows = [
    ['时长', '画面'],
    ['3-4s', 'a'],
    ['4', 'b'],
    ['5 or 6', ''],
    ['99', 'd'],
  ]
  // The header is row 1, so the first bad row is row 2. Row 4 has two problems, the length before
  // the picture, and 99 can be read but exceeds 30 s.
  const problems = [
    { code: 'invalid_duration', row: 2, detail: '3-4s' },
    { code: 'invalid_duration', row: 4, detail: '5 or 6' },
    { code: 'missing_visual_description', row: 4 },
    { code: 'invalid_duration', row: 5, detail: '99' },
  ]
  // The error itself carries the code, row and detail of the first problem, next to the whole
  // list.
  expect(() => importRows(rows)).toThrow(expect.objectContaining({ ...problems[0], problems }))
})

describe('a row is refused', () => {
  const header = ['镜号', '时长', '画面']
  // Numbers must be plain ASCII digits, so a text cell "1.0" fails, though a numeric cell with
  // that value reads as 1. The lengths 0.4 and 31 lie just outside the range from 0.5 to 30. Their
  // rows lack a picture too, but the length is reported first. A lone 7 is no sum, since nothing
  // above it adds up to 7.
  const cases = [
    {
      name: 'out of order',
      rows: [
        ['1', '', 'a'],
        ['2', '', 'b'],
        ['4', '', 'c'],
      ],
      error: { code: 'invalid_shot_number', row: 4, detail: '4' },
    },
    ...['1.0', '一', '１', '#1'].map((detail) => ({
      name: `numbered ${detail}`,
      rows: [[detail, '', 'a']],
      error: { code: 'invalid_shot_number', row: 2, detail },
    })),
    ...['3-4s', '5.', '.5', '1:30', '2+30', '0.4', '31'].map((detail) => ({
      name: `lasting ${detail}`,
      rows: [['', detail, '']],
      error: { code: 'invalid_duration', row: 2, detail },
    })),
    {
      name: 'without a picture, as below a merged cell',
      rows: [
        ['1', '5', 'a'],
        ['2', '5', ''],
      ],
      error: { code: 'missing_visual_description', row: 3 },
    },
    { name: 'with nothing but a length', rows: [['', '7', '']], error: { code: 'missing_visual_description', row: 2 } },
    { name: 'when there is none', rows: [], error: { code: 'no_shots' } },
  ]
  for (const { name, rows, error } of cases) {
    test(name, () => expect(() => importRows([header, ...rows])).toThrow(expect.objectContaining(error)))
  }

  test('and so is a mapping that uses a column twice', () => {
    // The picture has its column, so the detail names nothing but the column used twice, by its
    // index from zero.
    const mapping = { visualDescription: 2, dialogue: 1, sound: 1 }
    expect(() => importRows([header, ['1', '5', 'a']], mapping)).toThrow(expect.objectContaining({ code: 'missing_headers', detail: '1' }))
  })
})

test('a storyboard with drawings is described by the column beside them', () => {
  const text = (reference: string, value: string) => `<c r="${reference}" t="str"><v>${value}</v></c>`
  // The picture column holds an error value and an image formula where drawings stand. All three
  // descriptions must come from the column beside it, even in the last row, where the picture
  // column has text.
  const bytes = createSampleWorkbook(
    `<row r="1">${text('A1', 'カット')}${text('B1', '画面')}${text('C1', '内容')}${text('D1', 'セリフ')}</row>
    <row r="2">${text('A2', '1')}<c r="B2" t="e" vm="1"><v>#VALUE!</v></c>${text('C2', '雨の夜。')}${text('D2', '')}</row>
    <row r="3">${text('A3', '2')}${text('B3', '=DISPIMG(&quot;ID_1&quot;,1)')}${text('C3', '扉が開く。')}</row>
    <row r="4">${text('A4', '3')}${text('B4', '黒')}${text('C4', '暗転。')}</row>`,
  )
  const { shots } = importScriptSpreadsheet({ bytes, fileName: 'a.xlsx', locale: 'en' })
  expect(shots.map(({ visualDescription }) => visualDescription)).toEqual(['雨の夜。', '扉が開く。', '暗転。'])
  // Without drawings the same two headers are read the other way round, though the other column
  // comes first.
  expect(
    importRows([
      ['内容', '画面'],
      ['第一段', '门开了'],
    ]).shots[0]?.visualDescription,
  ).toBe('门开了')
})

test('lengths are read in all their spellings', () => {
  const lengths = ['5', '5s', '5 S', '5秒', '５秒', '2.5', '']
  // The empty length counts as the default of 5 s, so the sum is six times 5 plus 2.5.
  const { shots, durationSuggestion } = importRows([['时长', '画面'], ...lengths.map((length) => [length, 'a'])])
  expect(shots.map((shot) => shot.editorialDurationSeconds)).toEqual([5, 5, 5, 5, 5, 2.5, 5])
  expect(durationSuggestion).toBe('32.5s')
  expect(importRows([['时长', '画面'], ...Array(13).fill(['5', 'a'])]).durationSuggestion).toBe('1:05')
})

test('an English import is described in English', () => {
  const file = { bytes: strToU8('Description\nRain.'), fileName: 'night.csv', locale: 'en' as const }
  expect(importScriptSpreadsheet(file)).toMatchObject({
    title: 'night',
    genre: 'Imported spreadsheet storyboard',
    summary: 'Imported 1 shots from night.csv.',
  })
})

test('the preflight warns of long storyboards', () => {
  // 25 shots are one too many, although they last only 100 s. The next line sits on both limits,
  // 24 shots and 180 s, and is still standard. The estimate of 5 rests on the default capabilities
  // and moves with them.
  expect(analyzeScriptSpreadsheetProduction(ofLengths(...Array(25).fill(4)))).toMatchObject({ risk: 'high', totalDurationSeconds: 100 })
  expect(analyzeScriptSpreadsheetProduction(ofLengths(...Array(24).fill(7.5)))).toMatchObject({ risk: 'standard' })
  expect(analyzeScriptSpreadsheetProduction(ofLengths(...Array(10).fill(5)))).toMatchObject({ estimatedVideoGenerationCount: 5 })
  expect(analyzeScriptSpreadsheetProduction({ shots: [] })).toMatchObject({ estimatedVideoGenerationCount: 0 })
})

test('a grouped storyboard never has more shots than the sheet', () => {
  const source = ofLengths(5, 5)
  // One shot made of two is compressed, and an equal number is retained. More shots than the
  // source, or none, give no outcome.
  const outcomes = [ofLengths(10), ofLengths(5, 5), ofLengths(5, 5, 5), { shots: [] }].map(
    (candidate) => evaluateScriptSpreadsheetCompression(source, candidate)?.kind,
  )
  expect(outcomes).toEqual(['compressed', 'retained', undefined, undefined])
})

test('a file from a country with decimal commas has its lengths', () => {
  // The semicolon separates the columns, so the one inside the quotes must stay text and "2,5"
  // must stay one length.
  const bytes = strToU8('Shot;Description;Seconds\r\n1;"Rain; wind";2,5\r\n2;Sun;4\r\n')
  const { shots } = importScriptSpreadsheet({ bytes, fileName: 'plan.csv', locale: 'en' })
  expect(shots.map((shot) => [shot.visualDescription, shot.editorialDurationSeconds])).toEqual([
    ['Rain; wind', 2.5],
    ['Sun', 4],
  ])
})
