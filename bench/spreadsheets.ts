// Reads and imports large storyboard spreadsheets, against general-purpose readers of the same files.
// Run with `npm run bench spreadsheets`; at most 1 is wanted for reading a workbook, and 2 for a CSV file.
import { parse as parseCsv } from 'papaparse'
import readWorkbook from 'read-excel-file/node'
import writeWorkbook from 'write-excel-file/node'
import { importScriptSpreadsheet } from '#schema/scripts/spreadsheets/spreadsheet-import'
import { parseScriptSpreadsheet } from '#schema/scripts/spreadsheets/storyboard-spreadsheet'
import { againstAim } from './figures/against-aim'

const ROUNDS = 12
/**
 * Thirteen columns, in the same order as the cells that createStoryboard puts in each row.
 */
const HEADERS = ['镜号', '时长', '画面', '角色', '场景', '道具', '景别', '光影', '对白', '音效', '运镜', '情绪', '连续性']

/**
 * The import is measured with 2,000 rows, and plain reading with ten times as many.
 */
const storyboard = await createStoryboard(2000)
const large = await createStoryboard(20_000)

// Each comparison is awaited before the next begins, so that they don't compete for the processor.
await compare(
  'read a workbook',
  large,
  () => parse(large.workbook, 'a.xlsx'),
  () => readWorkbook(large.workbook),
  1,
)
await compare(
  'read a CSV file',
  large,
  () => parse(large.csv, 'a.csv'),
  () => parseCsv(large.csv.toString()),
  2,
)
// No general reader makes shots, so the import is held against merely reading the same workbook,
// and without an aim.
await compare('import a workbook', storyboard, importWorkbook, () => readWorkbook(storyboard.workbook))

interface Storyboard {
  rowCount: number
  workbook: Buffer
  csv: Buffer
}

function parse(bytes: Uint8Array, fileName: string) {
  // Fits only the large storyboard, whose count it expects. The header is not among the data rows:
  // 20,001 rows are written and 20,000 must be found.
  if (parseScriptSpreadsheet({ bytes, fileName }).preview.dataRowCount !== large.rowCount) throw new Error('Not every row was read.')
}

function importWorkbook() {
  const { shots } = importScriptSpreadsheet({ bytes: storyboard.workbook, fileName: 'a.xlsx', locale: 'zh' })
  // Also keeps an import that drops rows from looking fast.
  if (shots.length !== storyboard.rowCount) throw new Error('Not every row became a shot.')
}

/** Both take turns, so that whatever else the machine does slows down both. */
async function compare(name: string, { rowCount }: Storyboard, ours: () => unknown, general: () => unknown, aim?: number): Promise<void> {
  const times = { ours: [] as number[], general: [] as number[] }
  for (let round = 0; round < ROUNDS; round += 1) {
    times.ours.push(await timeOf(ours))
    times.general.push(await timeOf(general))
  }
  const [oursMs, generalMs] = [median(times.ours), median(times.general)]
  // 200 ms for 20,000 rows is 10 µs a row.
  const perRow = (ms: number) => `${((ms / rowCount) * 1000).toFixed(1)} µs a row`
  console.log(`${name.padEnd(20)} ${perRow(oursMs)}, general reader ${perRow(generalMs)}: ${againstAim(oursMs / generalMs, aim)}`)
}

async function timeOf(work: () => unknown): Promise<number> {
  globalThis.gc?.()
  const start = performance.now()
  // Some of the readers return a promise and others a plain value; awaiting suits both, and all
  // are timed in the same way.
  await work()
  return performance.now() - start
}

function median(values: readonly number[]): number {
  // Of 12 values it takes the one at index 6, the upper of the two in the middle, and leaves the
  // list unsorted.
  return values.toSorted((first, second) => first - second)[values.length >> 1] ?? 0
}

async function createStoryboard(rowCount: number): Promise<Storyboard> {
  const shots = Array.from({ length: rowCount }, (_, position) => {
    const description = `第 ${position + 1} 镜：林夏穿过雨巷，灯笼的光在石阶上晃动。她停下来，回头望着门口的人影。`
    // Every third row speaks. The others keep an empty cell, so that the columns behind it don't
    // shift.
    const speech = position % 3 === 0 ? '陈伯：“孩子，雨大了，进屋吧。”' : ''
    return [
      String(position + 1),
      '4',
      description,
      '林夏',
      '雨巷',
      '灯笼',
      '中景/平视',
      '冷蓝雨夜',
      speech,
      '雨声',
      '缓慢推进',
      '警惕',
      '伞在左手',
    ]
  })
  const rows = [HEADERS, ...shots]
  // Quotes every cell without doubling any quotes inside. That holds as long as the texts contain
  // only curly ones, as the dialogue does; a straight one would end its cell early.
  const csv = rows.map((cells) => cells.map((cell) => `"${cell}"`).join(',')).join('\r\n')
  // Both files are made from the same rows, so the workbook and the CSV file hold the same texts.
  return { rowCount, workbook: await writeWorkbook(rows).toBuffer(), csv: Buffer.from(csv) }
}
