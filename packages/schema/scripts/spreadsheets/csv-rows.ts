import { decodeDamagedText } from '../decode-text'
import { inferColumnMapping } from './spreadsheet-headers'
import { ScriptSpreadsheetImportError } from './spreadsheet-import-error'
import { MAX_CELL_LENGTH, MAX_COLUMNS, MAX_ROWS, SpreadsheetBudget } from './spreadsheet-limits'
import type { ScriptSpreadsheetRow } from './storyboard-spreadsheet'

const [QUOTE, LINE_FEED, CARRIAGE_RETURN] = Array.from('"\n\r', (character) => character.charCodeAt(0))
/** Spreadsheet programs write semicolons where the comma is the decimal point, and tabs into Unicode text. */
const SEPARATORS = [',', ';', '\t']
const SAMPLE_ROWS = 25

export function readCsvRows(bytes: Uint8Array): ScriptSpreadsheetRow[] {
  const text = decodeDamagedText(bytes)
  // No text holds it: this is a workbook or an image with the wrong name, or UTF-16 without a mark.
  if (text.includes('\0')) throw new ScriptSpreadsheetImportError('invalid_file_type')
  const content = text.replace(/^\uFEFF/u, '')
  return parseCsvRows(content, findSeparator(content))
}

/** The one that gives a row the most known headers, else the most rows of one length. A comma in case of doubt. */
function findSeparator(text: string): string {
  const scores = SEPARATORS.map((separator) => {
    const rows = parseCsvRows(text, separator, SAMPLE_ROWS).map(({ cells }) => cells)
    const lengths = rows.map(({ length }) => length).filter((length) => length > 1)
    const alike = lengths.map((length) => lengths.filter((other) => other === length).length)
    return Math.max(0, ...rows.map((cells) => Object.keys(inferColumnMapping(cells)).length)) * SAMPLE_ROWS * 2 + Math.max(0, ...alike)
  })
  return SEPARATORS[scores.indexOf(Math.max(...scores))] ?? ','
}

/** Quoted cells may hold separators, line ends and doubled quotation marks. */
function parseCsvRows(text: string, separator: string, maxRows = Number.POSITIVE_INFINITY): ScriptSpreadsheetRow[] {
  const separatorCode = separator.charCodeAt(0)
  const rows: ScriptSpreadsheetRow[] = []
  const budget = new SpreadsheetBudget()
  let cells: string[] = []
  let cell = ''
  /** Where the part of the cell begins that isn't in `cell` yet. */
  let start = 0
  const endCell = (index: number) => {
    cell += text.slice(start, index)
    budget.spendOnCell(rows.length, cell)
    if (cells.length < MAX_COLUMNS) cells.push(cell)
    cell = ''
    start = index + 1
  }
  const endRow = () => {
    if (rows.length === MAX_ROWS) throw new ScriptSpreadsheetImportError('file_too_large')
    rows.push({ number: rows.length + 1, cells })
    cells = []
  }
  for (let index = 0; index < text.length && rows.length < maxRows; index += 1) {
    const character = text.charCodeAt(index)
    if (character === QUOTE && cell === '' && start === index) {
      index = findClosingQuote(text, index + 1)
      if (index - start > MAX_CELL_LENGTH) throw new ScriptSpreadsheetImportError('file_too_large')
      cell = text.slice(start + 1, index).replaceAll('""', '"')
      start = index + 1
    } else if (character === separatorCode) {
      endCell(index)
    } else if (character === LINE_FEED || character === CARRIAGE_RETURN) {
      endCell(index)
      endRow()
      if (character === CARRIAGE_RETURN && text.charCodeAt(index + 1) === LINE_FEED) index += 1
      start = index + 1
    }
  }
  if (rows.length < maxRows && (cell + text.slice(start) !== '' || cells.length > 0)) {
    endCell(text.length)
    endRow()
  }
  return rows
}

/** The end of the text when there is none. */
function findClosingQuote(text: string, from: number): number {
  let index = from
  for (; index < text.length; index += 1) {
    if (text.charCodeAt(index) !== QUOTE) continue
    if (text.charCodeAt(index + 1) !== QUOTE) break
    index += 1
  }
  return index
}
