export type ScriptSpreadsheetImportErrorCode =
  | 'invalid_file_type'
  | 'file_too_large'
  | 'invalid_archive'
  | 'missing_worksheet'
  | 'missing_headers'
  | 'no_shots'
  | 'invalid_shot_number'
  | 'invalid_duration'
  | 'missing_visual_description'
  | 'duration_planning_failed'

/** What keeps a row from becoming a shot. */
export interface SpreadsheetRowProblem {
  code: Extract<ScriptSpreadsheetImportErrorCode, `invalid_${'shot_number' | 'duration'}` | 'missing_visual_description'>
  /** As the spreadsheet program numbers it. */
  row: number
  /** The cell's text. */
  detail?: string
}

export class ScriptSpreadsheetImportError extends Error {
  override readonly name = 'ScriptSpreadsheetImportError'
  readonly code: ScriptSpreadsheetImportErrorCode
  /** As the spreadsheet program numbers it. */
  readonly row?: number
  readonly detail?: string
  /** All rows that have to be mended; the error tells of the first. */
  readonly problems: readonly SpreadsheetRowProblem[]

  constructor(
    code: ScriptSpreadsheetImportErrorCode,
    {
      row,
      detail,
      problems = [],
      cause,
    }: { row?: number; detail?: string; problems?: readonly SpreadsheetRowProblem[]; cause?: unknown } = {},
  ) {
    super(code, { cause })
    this.code = code
    this.row = row
    this.detail = detail
    this.problems = problems
  }
}
