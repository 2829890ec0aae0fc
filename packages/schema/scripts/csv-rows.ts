/*
 * Turns the bytes of a CSV file into numbered rows of text cells. The bytes are decoded first; one
 * pass over the characters then closes a cell at each unquoted comma and a row at each unquoted
 * line end. `endCell` and `endRow` share `cells`, `cell` and `start` with the loop, so a row may
 * be closed only after its last cell.
 */
import { decodeDamagedText } from './decode-text'
import { ScriptSpreadsheetImportError } from './spreadsheet-import-error'
import type { ScriptSpreadsheetRow } from './storyboard-spreadsheet'
import { MAX_COLUMNS, MAX_ROWS } from './workbook-rows'

const [QUOTE, COMMA, LINE_FEED, CARRIAGE_RETURN] = Array.from('",\n\r', (character) => character.charCodeAt(0))

export function readCsvRows(bytes: Uint8Array): ScriptSpreadsheetRow[] {
  return parseCsvRows(decodeDamagedText(bytes).replace(/^\uFEFF/u, ''))
}

/** Quoted cells may hold commas, line ends and doubled quotation marks. */
function parseCsvRows(text: string): ScriptSpreadsheetRow[] {
  const rows: ScriptSpreadsheetRow[] = []
  let cells: string[] = []
  let cell = ''
  /** Where the part of the cell begins that isn't in `cell` yet. */
  let start = 0
  let quoted = false
  const endCell = (index: number) => {
    // Cells past the column limit are dropped without an error, whereas a row past the row limit
    // refuses the whole file.
    if (cells.length < MAX_COLUMNS) cells.push(cell + text.slice(start, index))
    cell = ''
    start = index + 1
  }
  const endRow = () => {
    if (rows.length === MAX_ROWS) throw new ScriptSpreadsheetImportError('file_too_large')
    rows.push({ number: rows.length + 1, cells })
    cells = []
  }
  for (let index = 0; index < text.length; index += 1) {
    const character = text.charCodeAt(index)
    if (quoted) {
      if (character !== QUOTE) continue
      const doubled = text.charCodeAt(index + 1) === QUOTE
      // For `"a""b"` the first slice adds `a"` and the second `b`.
      cell += text.slice(start, doubled ? index + 1 : index)
      if (doubled) index += 1
      else quoted = false
      start = index + 1
    } else if (character === QUOTE && cell === '' && start === index) {
      quoted = true
      start = index + 1
    } else if (character === COMMA) {
      endCell(index)
    } else if (character === LINE_FEED || character === CARRIAGE_RETURN) {
      endCell(index)
      endRow()
      if (character === CARRIAGE_RETURN && text.charCodeAt(index + 1) === LINE_FEED) index += 1
      start = index + 1
    }
  }
  // A last line without a line end still counts, while a line end at the close of the text adds no
  // empty row.
  if (cell + text.slice(start) !== '' || cells.length > 0) {
    endCell(text.length)
    endRow()
  }
  return rows
}
