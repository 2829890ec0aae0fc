import { readCsvRows } from './csv-rows'
import { cleanCell, inferColumnMapping, type ScriptSpreadsheetColumnMapping } from './spreadsheet-headers'
import { ScriptSpreadsheetImportError } from './spreadsheet-import-error'
import { SCRIPT_SPREADSHEET_FIELDS, type ScriptSpreadsheetField } from '../../production/spreadsheet-source'
import { readWorkbookRows } from './workbook-rows'

export interface ScriptSpreadsheetFile {
  bytes: Uint8Array
  /** It decides the format. */
  fileName: string
}

export interface ScriptSpreadsheetRow {
  /** As the spreadsheet program shows it; in a CSV file the number of the record. */
  number: number
  /** By column. A column may be missing, which means the same as an empty one. */
  cells: string[]
  /** The texts of merged cells that began in an earlier row, by column. */
  continuedCells?: string[]
  /** By the user or by a filter. */
  isHidden?: true | undefined
}

export interface ScriptSpreadsheetColumn {
  /** Counted from 0. */
  index: number
  label: string
  /** The first values below the header. */
  samples: string[]
}

export interface ScriptSpreadsheetPreview {
  columns: ScriptSpreadsheetColumn[]
  headerRowNumber: number
  dataRowCount: number
  sourceCellCount: number
  suggestedMapping: ScriptSpreadsheetColumnMapping
  missingRequiredFields: ScriptSpreadsheetField[]
}

export interface ParsedScriptSpreadsheet {
  rows: ScriptSpreadsheetRow[]
  /** The position of the header among the rows. */
  headerIndex: number
  preview: ScriptSpreadsheetPreview
}

export interface ScriptSpreadsheetMappingIssues {
  missingRequiredFields: ScriptSpreadsheetField[]
  /** Columns that several fields use. */
  duplicateColumns: number[]
}

const MAX_SCRIPT_SPREADSHEET_BYTES = 50 * 1024 * 1024
const HEADER_ROWS = 25
const SAMPLE_COUNT = 3
const SAMPLE_LENGTH = 240
const requiredFields: readonly ScriptSpreadsheetField[] = ['visualDescription']

/** Reads the first worksheet of an XLSX workbook, or a CSV file. */
export function parseScriptSpreadsheet({ bytes, fileName }: ScriptSpreadsheetFile): ParsedScriptSpreadsheet {
  const [, format] = /\.(xlsx|csv)$/u.exec(fileName.trim().toLowerCase()) ?? []
  if (!format) throw new ScriptSpreadsheetImportError('invalid_file_type')
  if (bytes.byteLength > MAX_SCRIPT_SPREADSHEET_BYTES) throw new ScriptSpreadsheetImportError('file_too_large')
  return buildParsedSpreadsheet(format === 'csv' ? readCsvRows(bytes) : readWorkbookRows(bytes))
}

export function previewScriptSpreadsheet(file: ScriptSpreadsheetFile): ScriptSpreadsheetPreview {
  return parseScriptSpreadsheet(file).preview
}

/** Finds the header and tells what stands below it. */
function buildParsedSpreadsheet(sheetRows: readonly ScriptSpreadsheetRow[]): ParsedScriptSpreadsheet {
  // A header of two rows has most of its cells merged.
  const headerRows = sheetRows.slice(0, HEADER_ROWS).map((row) => ({ ...row, cells: row.isHidden ? [] : continueCells(row) }))
  const headerIndex = resolveHeaderRowIndex(headerRows)
  const header = headerRows[headerIndex]
  if (!header) throw new ScriptSpreadsheetImportError('missing_headers')
  const rows = sheetRows.with(headerIndex, header)
  const columns = new Map(listCells(header).map(({ column, text }) => [column, { index: column, label: text, samples: [] as string[] }]))
  const textCounts: number[] = []
  let dataRowCount = 0
  let sourceCellCount = 0
  for (const row of rows.slice(headerIndex + 1)) {
    if (row.isHidden) continue
    const cells = listCells(row)
    for (const { column, text } of cells) {
      textCounts[column] = (textCounts[column] ?? 0) + 1
      const samples = columns.get(column)?.samples
      if (samples && samples.length < SAMPLE_COUNT) samples.push(text.slice(0, SAMPLE_LENGTH))
    }
    sourceCellCount += cells.length
    if (cells.length > 0) dataRowCount += 1
  }
  const suggestedMapping = inferColumnMapping(header.cells, (column) => textCounts[column] ?? 0)
  const preview = {
    columns: [...columns.values()],
    headerRowNumber: header.number,
    dataRowCount,
    sourceCellCount,
    suggestedMapping,
    missingRequiredFields: findMissingRequiredFields(suggestedMapping),
  }
  return { rows, headerIndex, preview }
}

/** The row's cells with the merged ones that cover it, in those columns or in all. */
export function continueCells({ cells, continuedCells }: ScriptSpreadsheetRow, columns?: readonly unknown[]): string[] {
  if (!continuedCells) return cells
  const continued = cells.slice()
  for (const [key, text] of Object.entries(continuedCells)) {
    const column = Number(key)
    if (!columns || columns.includes(column)) continued[column] ||= text
  }
  return continued
}

/** The row's cells that aren't blank, in column order. */
export function listCells({ cells }: ScriptSpreadsheetRow): { column: number; text: string }[] {
  // Only the columns that exist: a single cell may stand far to the right.
  return Object.entries(cells)
    .map(([column, cell]) => ({ column: Number(column), text: cleanCell(cell) }))
    .filter(({ text }) => text !== '')
}

export function getScriptSpreadsheetMappingIssues(mapping: ScriptSpreadsheetColumnMapping): ScriptSpreadsheetMappingIssues {
  const columns = Object.values(mapping).filter((column) => typeof column === 'number')
  const repeated = columns.filter((column, position) => columns.indexOf(column) < position)
  return { missingRequiredFields: findMissingRequiredFields(mapping), duplicateColumns: [...new Set(repeated)] }
}

function findMissingRequiredFields(mapping: ScriptSpreadsheetColumnMapping): ScriptSpreadsheetField[] {
  return requiredFields.filter((field) => typeof mapping[field] !== 'number')
}

/** Whether a language model has to find the columns, because their headers don't tell enough. */
export function shouldAnalyzeScriptSpreadsheetColumns({
  missingRequiredFields,
  suggestedMapping,
  columns,
}: ScriptSpreadsheetPreview): boolean {
  const filled = columns.filter(({ samples }) => samples.length > 0).map(({ index }) => index)
  const isDescribed = filled.length === 0 || requiredFields.every((field) => filled.includes(suggestedMapping[field] ?? -1))
  return missingRequiredFields.length > 0 || !isDescribed
}

/** The user's mapping, with the model's columns for the fields that it leaves open. */
export function mergeScriptSpreadsheetColumnMappings(
  mapping: ScriptSpreadsheetColumnMapping,
  proposed: ScriptSpreadsheetColumnMapping,
): ScriptSpreadsheetColumnMapping {
  const merged = { ...mapping }
  const used = new Set(Object.values(mapping))
  for (const field of SCRIPT_SPREADSHEET_FIELDS) {
    const column = proposed[field]
    if (typeof merged[field] === 'number' || typeof column !== 'number' || used.has(column)) continue
    merged[field] = column
    used.add(column)
  }
  return merged
}

/** The row that names the most fields; without a usable one the fullest, whose columns the user can map. */
function resolveHeaderRowIndex(candidates: readonly ScriptSpreadsheetRow[]): number {
  const named = candidates.map(({ cells }) => {
    const mapping = inferColumnMapping(cells)
    return findMissingRequiredFields(mapping).length > 0 ? 0 : Object.keys(mapping).length
  })
  const scores = named.some((score) => score > 0) ? named : candidates.map((row) => Math.max(0, listCells(row).length - 1))
  const best = Math.max(...scores)
  return best > 0 ? scores.indexOf(best) : -1
}
