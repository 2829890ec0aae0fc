/** What a column of a storyboard spreadsheet can hold. The order also decides ties between fields. */
export const SCRIPT_SPREADSHEET_FIELDS = [
  'shotNumber',
  'duration',
  'visualDescription',
  'characters',
  'scene',
  'props',
  'shotSize',
  'lightingMood',
  'dialogue',
  'sound',
  'cameraMotion',
  'emotionChange',
  'continuity',
] as const
export type ScriptSpreadsheetField = (typeof SCRIPT_SPREADSHEET_FIELDS)[number]

/** The complete spreadsheet row that a shot came from. */
export interface SpreadsheetSource {
  sourceUnitId: string
  /** As the spreadsheet program shows it. */
  rowNumber: number
  /** The row's non-empty cells in column order, also those of unmapped columns. */
  cells: SpreadsheetSourceCell[]
}

export interface SpreadsheetSourceCell {
  /** Counted from 0. */
  columnIndex: number
  header: string
  value: string
  mappedField?: ScriptSpreadsheetField
}
