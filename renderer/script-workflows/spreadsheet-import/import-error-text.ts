import { ScriptSpreadsheetImportError } from '#schema/scripts/spreadsheets/spreadsheet-import-error'
import { localizeSpreadsheetProblem, localizeUserError } from '../../foundation/errors'
import type { Translate } from '../../foundation/texts/i18n'

export type ImportFailure = 'unknown' | 'durationPlanningFailed' | 'compressionFailed'

export function formatSpreadsheetImportError(error: unknown, t: Translate, fallback: ImportFailure = 'unknown'): string {
  if (!(error instanceof ScriptSpreadsheetImportError))
    return localizeUserError(error, t, `canvas.scriptDialog.spreadsheet.errors.${fallback}`)
  const problems = error.problems.length > 0 ? error.problems : [error]
  return problems.map((problem) => localizeSpreadsheetProblem(problem, t)).join('\n')
}
