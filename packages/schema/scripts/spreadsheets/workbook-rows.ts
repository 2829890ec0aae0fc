/*
 * Turns the bytes of an XLSX workbook into rows of cell texts, taken from its first worksheet. The
 * needed XML is unpacked first; then the shared strings and time styles are read, because cells
 * refer to both by position. The worksheet is scanned tag by tag in a single pass that keeps the
 * current row and cell as state, and merged cells are continued downwards at the end. Budgets
 * count the texts on the way and stop a file that unfolds to too much.
 */
import { ArchiveEntries, ArchiveTooLargeError, resolveArchivePath } from '../archive-entries'
import { decodeUtf8 } from '../decode-text'
import { ScriptSpreadsheetImportError } from './spreadsheet-import-error'
import { MAX_CELL_LENGTH, MAX_COLUMNS, MAX_ROWS, SpreadsheetBudget } from './spreadsheet-limits'
import type { ScriptSpreadsheetRow } from './storyboard-spreadsheet'
import { isTimeStyle, readTimeStyles, showTime, type TimeStyle } from './time-cells'
import { createXmlAttributeReader, decodeXml, findXmlAttribute, readXmlTags } from '../xml-tags'

/** For the first worksheet and what it needs; other worksheets and images are never unpacked. */
const MAX_EXTRACTED_SPREADSHEET_BYTES = 64 * 1024 * 1024

/**
 * A first sheet that isn't stored in this folder, such as a chart sheet, counts as no worksheet.
 */
const WORKSHEET_PATH = /^xl\/worksheets\/[^/]+\.xml$/iu

const readId = createXmlAttributeReader('Id')
const readRelationshipId = createXmlAttributeReader('r:id')
const readTarget = createXmlAttributeReader('Target')
/**
 * On a row this is its number, on a cell a reference such as "B3".
 */
const readReference = createXmlAttributeReader('r')
const readType = createXmlAttributeReader('t')
const readStyle = createXmlAttributeReader('s')
const readHidden = createXmlAttributeReader('hidden')
const readRange = createXmlAttributeReader('ref')
const readRichValue = createXmlAttributeReader('vm')
/**
 * Whole numbers and exponents such as "1E-5" don't match and stay as stored.
 */
const STORED_FRACTION = /^\s*-?\d+\.\d+\s*$/u
/** What a cell that shows a picture holds for programs that can't show it; others store an error with a rich value. */
const PICTURE = /^\s*=?(?:_xlfn\.)?DISPIMG\(/iu
/** Spreadsheet programs write characters that XML doesn't allow as "_x000D_". */
const ESCAPED_CHARACTER = /_x([0-9a-f]{4})_/giu

/** Reads the first worksheet of an XLSX workbook. */
export function readWorkbookRows(bytes: Uint8Array): ScriptSpreadsheetRow[] {
  const { worksheet, sharedStrings, styles } = unpackWorkbook(bytes)
  if (worksheet === undefined) throw new ScriptSpreadsheetImportError('missing_worksheet')
  return parseWorksheetRows(worksheet, parseSharedStrings(sharedStrings), readTimeStyles(styles))
}

function unpackWorkbook(bytes: Uint8Array): { worksheet?: string; sharedStrings: string; styles: string } {
  try {
    const archive = new ArchiveEntries(bytes, MAX_EXTRACTED_SPREADSHEET_BYTES)
    const readArchiveText = (path: string) => {
      const entry = archive.read(path)
      return entry && decodeUtf8(entry)
    }
    // Shared strings and styles are optional and default to empty, while a missing worksheet stays
    // undefined for the caller to refuse.
    return {
      worksheet: resolveFirstWorksheetXml(readArchiveText),
      sharedStrings: readArchiveText('xl/sharedStrings.xml') ?? '',
      styles: readArchiveText('xl/styles.xml') ?? '',
    }
  } catch (cause) {
    // Only unpacking stands inside this try. The parsers run later, so their own file_too_large
    // isn't turned into invalid_archive.
    throw new ScriptSpreadsheetImportError(cause instanceof ArchiveTooLargeError ? 'file_too_large' : 'invalid_archive', { cause })
  }
}

/** The workbook names its worksheets by relationships, which name the files. */
function resolveFirstWorksheetXml(readArchiveText: (path: string) => string | undefined): string | undefined {
  const sheetId = findXmlAttribute(readArchiveText('xl/workbook.xml'), 'sheet', readRelationshipId)
  // Without the check for undefined, a relationship that lacks an Id would match a workbook that
  // names no sheet.
  const target = findXmlAttribute(readArchiveText('xl/_rels/workbook.xml.rels'), 'relationship', (attributes) =>
    sheetId !== undefined && readId(attributes) === sheetId ? readTarget(attributes) : undefined,
  )
  const path = resolveArchivePath('xl', target ?? '')
  return WORKSHEET_PATH.test(path) ? readArchiveText(path) : undefined
}

function parseSharedStrings(xml: string): string[] {
  const strings: string[] = []
  const text = new CellText(xml)
  const budget = new SpreadsheetBudget()
  for (const tag of readXmlTags(xml)) {
    text.read(tag)
    // One string is added for each element that closes or is empty. Skipping an empty one would
    // shift the positions of those behind it.
    if (tag.name !== 'si' || tag.kind === 'open') continue
    const string = text.take()
    // The row is the same for all strings, so only the limits on cells and characters matter here.
    budget.spendOnCell(0, string)
    strings.push(string)
  }
  return strings
}

function parseWorksheetRows(
  xml: string,
  sharedStrings: readonly string[],
  timeStyles: ReadonlyMap<number, TimeStyle>,
): ScriptSpreadsheetRow[] {
  const rows: ScriptSpreadsheetRow[] = []
  const text = new CellText(xml)
  const budget = new SpreadsheetBudget()
  let cells: string[] = []
  let column = -1
  let type: string | undefined
  let value: string | undefined
  let valueStart = 0
  const mergedRanges: string[] = []
  for (const tag of readXmlTags(xml)) {
    // This comes first so that the text of an inline string is complete when its cell closes
    // below.
    text.read(tag)
    const { name, kind, attributes } = tag
    if (name === 'mergecell' && kind !== 'close') mergedRanges.push(readRange(attributes) ?? '')
    if (name === 'row' && kind !== 'close') {
      if (rows.length === MAX_ROWS) throw new ScriptSpreadsheetImportError('file_too_large')
      cells = []
      const isHidden = /^(?:1|true)$/u.test(readHidden(attributes) ?? '')
      // The row shares this array with the loop, which fills it as the cells follow.
      rows.push({ number: readRowNumber(attributes) ?? rows.length + 1, cells, ...(isHidden && { isHidden }) })
    } else if (name === 'v') {
      if (kind === 'open') valueStart = tag.end
      else if (kind === 'close') value ??= sliceCell(xml, valueStart, tag.start)
    } else if (name === 'c') {
      if (kind !== 'close') {
        column = columnReferenceToIndex(readReference(attributes))
        type = readType(attributes)
        // Only numbers take a time style; a text in a cell formatted as a time keeps its type.
        if ((type ?? 'n') === 'n') type = timeStyles.get(Number(readStyle(attributes))) ?? type
        // Other errors keep their stored text, such as "#N/A".
        if (type === 'e' && readRichValue(attributes) !== undefined) type = 'picture'
        value = undefined
        // Drops text left over from before this cell.
        text.take()
      }
      // An empty element has no closing tag, so it goes on and is stored at once.
      if (kind === 'open') continue
      const cell = readCellValue(type, value, text.take(), sharedStrings)
      // Cells are paid for before they are stored, including those that the next line drops.
      budget.spendOnCell(rows.length, cell)
      // Columns without a cell stay holes in the array, so one cell far to the right doesn't fill
      // the row.
      if (column >= 0 && column < MAX_COLUMNS) cells[column] = cell
    }
  }
  // This has to wait for the whole scan, since a range reaches into rows below its first one.
  continueMergedCells(rows, mergedRanges, budget)
  return rows
}

/** A merged cell's text is stored in its first row alone. */
function continueMergedCells(rows: readonly ScriptSpreadsheetRow[], ranges: readonly string[], budget: SpreadsheetBudget): void {
  const positions = new Map(rows.map(({ number }, position) => [number, position]))
  for (const range of ranges) {
    // "A3:B5" gives "A", 3 and 5. A range of another form gives no row number, finds no row and is
    // skipped.
    const [, reference, firstRow, lastRow] = /^([a-z]+)(\d+):[a-z]+(\d+)$/iu.exec(range) ?? []
    const first = positions.get(Number(firstRow))
    const column = columnReferenceToIndex(reference)
    const cell = first === undefined ? '' : rows[first]?.cells[column]
    if (first === undefined || !cell) continue
    // Goes through stored rows rather than row numbers, so a range down to the last possible row
    // costs no more than the rows that exist. With text in A3, the range "A3:B5" continues it in
    // column A of rows 4 and 5.
    for (let position = first + 1; (rows[position]?.number ?? Infinity) <= Number(lastRow); position += 1) {
      // Each repetition counts like a stored cell, which bounds a long text merged over many rows.
      budget.spendOnCell(position, cell)
      const row = rows[position]
      if (row) (row.continuedCells ??= [])[column] = cell
    }
  }
}

function readRowNumber(attributes: string): number | undefined {
  // An empty reference has to become undefined, because Number('') is 0 and would pass as a row
  // number.
  const number = Number(readReference(attributes) || undefined)
  return Number.isSafeInteger(number) ? number : undefined
}

/** From 0; -1 for a reference without letters. */
function columnReferenceToIndex(reference = ''): number {
  const letters = /^[a-z]{1,4}/iu.exec(reference)?.[0].toUpperCase() ?? ''
  // "AA" gives 0 for its first letter, then (0 + 1) * 26 + 0 = 26. "XFD" gives 23, 629 and 16383,
  // the last column allowed. Four letters are enough to read, as any four already lie beyond it.
  return Array.from(letters).reduce((index, letter) => (index + 1) * 26 + letter.charCodeAt(0) - 65, -1)
}

/**
 * The length is checked on the raw XML, before anything is copied or decoded.
 */
function sliceCell(xml: string, start: number, end: number): string {
  if (end - start > MAX_CELL_LENGTH) throw new ScriptSpreadsheetImportError('file_too_large')
  return xml.slice(start, end)
}

/** No number format is applied but those of times, and a whole number stays one: some programs store 1 as "1.0". */
function readCellValue(type: string | undefined, value: string | undefined, inlineText: string, sharedStrings: readonly string[]): string {
  // Has to precede the check for a missing value, because an inline string has no v element.
  if (type === 'inlineStr') return inlineText
  if (value === undefined || type === 'picture' || PICTURE.test(value)) return ''
  if (isTimeStyle(type)) return showTime(decodeXml(value), type)
  if (type === 's') return sharedStrings[Number.parseInt(value, 10)] ?? ''
  if (type === 'str') return unescapeCharacters(decodeXml(value))
  // Spreadsheet programs show 15 digits: 2.4000000000000004 is 2.4.
  return (type ?? 'n') === 'n' && STORED_FRACTION.test(value) ? String(Number(Number(value).toPrecision(15))) : decodeXml(value)
}

function unescapeCharacters(text: string): string {
  // An escaped underscore works too: "_x005F_x000D_" becomes the literal text "_x000D_", since a
  // replaced part isn't searched again.
  return text.includes('_x') ? text.replace(ESCAPED_CHARACTER, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16))) : text
}

/** Gathers the `t` elements of a string, which has one for each differently formatted part. How it is pronounced is left out. */
class CellText {
  readonly #xml: string
  #text = ''
  #start = 0
  #phonetic = false

  constructor(xml: string) {
    this.#xml = xml
  }

  read({ name, kind, start, end }: { name: string; kind: string; start: number; end: number }): void {
    // Text elements inside the pronunciation are ignored until it closes.
    if (name === 'rph') this.#phonetic = kind === 'open'
    if (name !== 't' || this.#phonetic) return
    if (kind === 'open') this.#start = end
    else if (kind === 'close') this.#text += unescapeCharacters(decodeXml(sliceCell(this.#xml, this.#start, start)))
  }

  /**
   * Hands over the text and clears it, so that the next string starts empty.
   */
  take(): string {
    const text = this.#text
    this.#text = ''
    return text
  }
}
