import type { ScriptSpreadsheetColumnMapping } from './spreadsheet-headers'

/** Rows of a storyboard that hold no shot: headings such as "场景一" between the scenes, and sums of the lengths. */

interface Cell {
  column: number
  text: string
}

export interface SheetHeading {
  /** Where the shots below play; empty when the heading tells of something else, such as an act. */
  scene: string
}

const NUMERAL = '(?:\\d+[a-z]?|[ivx]+|one|two|three|four|five|six|seven|eight|nine|ten|[〇零一二三四五六七八九十百两]+)'
const SCENE = new RegExp(
  `^(?:第\\s*${NUMERAL}\\s*[场場]|场景|場景|场次|場面|シーン|内景|外景|scene\\b|sc\\.?\\s*\\d|int\\b|ext\\b|[场場]\\s*${NUMERAL})`,
  'iu',
)
/** Nothing but the name of a part of the film, which describes no picture. */
const BARE_HEADING = new RegExp(
  `^(?:第\\s*${NUMERAL}\\s*[场場幕集](?:景|次|戏)?|(?:场景|場景|场次|[场場]|場面|シーン|scene|sc\\.?|act|part)\\s*${NUMERAL})$`,
  'iu',
)

/** Each character can be read in one way only, or a long text would take for ever. */
const AMOUNT = '(?:[\\d\\s.,:+()约約共个個镜鏡头頭分钟鐘秒]|e-?\\d|(?:second|sec|minute|min|shot|cut|s|m)|カット)*'
const ONLY_AMOUNTS = new RegExp(`^${AMOUNT}$`, 'iu')
const SUM = new RegExp(
  `^(?:合计|合計|总计|総計|小计|小計|总|総|共|計|(?:grand |sub-?)?total|sum)\\s*(?:时长|时间|時間|秒数|尺|duration|length|time|running time|runtime)?${AMOUNT}$`,
  'iu',
)
const MAX_LENGTH = 200

/** Reads the row's only text as a heading, unless it can be a shot's. Beside a scene's name may stand how long it is. */
export function readSheetHeading([cell, ...others]: readonly Cell[], mapping: ScriptSpreadsheetColumnMapping): SheetHeading | undefined {
  if (!cell || cell.text.length > MAX_LENGTH || !others.every(isAmount)) return undefined
  const text = plain(cell.text)
  const namesScene = SCENE.test(text)
  if (others.length > 0 && !namesScene) return undefined
  const isScene = namesScene || cell.column === mapping.scene
  const isHeading =
    cell.column === mapping.visualDescription
      ? BARE_HEADING.test(text)
      : isScene || (cell.column === mapping.shotNumber && !/^\d/u.test(text))
  return isHeading ? { scene: isScene ? cell.text : '' } : undefined
}

/** Whether the row only tells how many shots there are, or how long they play together. */
export function isSumRow(cells: readonly Cell[]): boolean {
  const isSum = ({ text }: Cell) => text.length <= MAX_LENGTH && SUM.test(plain(text))
  return cells.some(isSum) && cells.every((cell) => isSum(cell) || isAmount(cell))
}

const isAmount = ({ text }: Cell) => text.length <= MAX_LENGTH && ONLY_AMOUNTS.test(plain(text))

/** Without the marks around it, as in "【场景一】" or "—— Scene 1 ——". */
function plain(text: string): string {
  return text.normalize('NFKC').replace(/^[\p{P}\p{S}\s]+|[\p{P}\p{S}\s]+$/gu, '')
}
