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

export class ScriptSpreadsheetImportError extends Error {
  override readonly name = 'ScriptSpreadsheetImportError'
  readonly code: ScriptSpreadsheetImportErrorCode
  /** As the spreadsheet program numbers it. */
  readonly row?: number
  readonly detail?: string

  constructor(code: ScriptSpreadsheetImportErrorCode, { row, detail, cause }: { row?: number; detail?: string; cause?: unknown } = {}) {
    super(code, { cause })
    this.code = code
    this.row = row
    this.detail = detail
  }
}
