import { ScriptSpreadsheetImportError } from './spreadsheet-import-error'

/** The size of the largest worksheet, up to column XFD. */
export const MAX_COLUMNS = 16_384
export const MAX_ROWS = 1_048_576
/** Far more than any spreadsheet program writes into one cell. */
export const MAX_CELL_LENGTH = 1_000_000

/** Each is many times what the storyboard of a whole series has. */
const MAX_CELLS = 2_000_000
const MAX_FILLED_ROWS = 50_000
const MAX_CHARACTERS = 20_000_000

/** Counts what a reader takes out of a file, and refuses the file as soon as that is too much: a tiny one can unfold to any size. */
export class SpreadsheetBudget {
  #cells = 0
  #characters = 0
  #filledRows = 0
  #lastFilledRow = -1

  spendOnCell(row: number, text: string): void {
    this.#cells += 1
    this.#characters += text.length
    if (text !== '' && row !== this.#lastFilledRow) {
      this.#filledRows += 1
      this.#lastFilledRow = row
    }
    if (this.#cells > MAX_CELLS || this.#characters > MAX_CHARACTERS || this.#filledRows > MAX_FILLED_ROWS) {
      throw new ScriptSpreadsheetImportError('file_too_large')
    }
  }
}
