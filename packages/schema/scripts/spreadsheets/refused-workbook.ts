import type { ScriptSpreadsheetImportError, ScriptSpreadsheetImportErrorCode } from './spreadsheet-import-error'

export interface RefusedWorkbook {
  fileName: string
  problem: { code: ScriptSpreadsheetImportErrorCode; row?: number; detail?: string }
}

const LINE = /^(?<code>[a-z_]+)(?: \(row (?<row>\d+): (?<detail>.*)\))?: .*?(?<fileName>[^/\\]+\.storyboard\.xlsx)$/imu

/** One line of what the workspace folder's state tells, from which the interface makes words for the user. */
export function describeRefusedWorkbook({ code, row, detail = '' }: ScriptSpreadsheetImportError, path: string): string {
  return `${code}${row === undefined ? '' : ` (row ${row}: ${detail.replace(/\s+/gu, ' ')})`}: ${path}`
}

/** The first that the state tells of. */
export function findRefusedWorkbook(message: string): RefusedWorkbook | undefined {
  const { code, row, detail, fileName } = LINE.exec(message)?.groups ?? {}
  if (!code || !fileName) return undefined
  return { fileName, problem: { code: code as ScriptSpreadsheetImportErrorCode, ...(row && { row: Number(row), detail }) } }
}
