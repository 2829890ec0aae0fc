import { MAX_IMPORTED_EDITORIAL_DURATION_SECONDS, MIN_EDITORIAL_DURATION_SECONDS } from '#schema/scripts/spreadsheets/spreadsheet-import'
import { ScriptSpreadsheetImportError } from '#schema/scripts/spreadsheets/spreadsheet-import-error'
import { localizeUserError } from '../../foundation/errors'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'

const TEXT_NAMES = {
  invalid_file_type: 'invalidFileType',
  file_too_large: 'fileTooLarge',
  invalid_archive: 'invalidArchive',
  missing_worksheet: 'missingWorksheet',
  missing_headers: 'missingHeaders',
  no_shots: 'noShots',
  invalid_shot_number: 'invalidShotNumber',
  invalid_duration: 'invalidDuration',
  duration_planning_failed: 'durationPlanningFailed',
  missing_visual_description: 'missingVisualDescription',
} as const

const SHOWN_CHARACTERS = 40

export type ImportFailure = 'unknown' | 'durationPlanningFailed' | 'compressionFailed'

export function formatSpreadsheetImportError(error: unknown, t: Translate, fallback: ImportFailure = 'unknown'): string {
  if (!(error instanceof ScriptSpreadsheetImportError))
    return localizeUserError(error, t, `canvas.scriptDialog.spreadsheet.errors.${fallback}`)
  const { code, row, detail, problems } = error
  return (problems.length > 0 ? problems : [{ code, row, detail }])
    .map((problem) =>
      interpolateMessage(t(`canvas.scriptDialog.spreadsheet.errors.${TEXT_NAMES[problem.code]}`), {
        ...{ row: problem.row ?? '-', text: shorten(problem.detail ?? '') },
        ...{ least: MIN_EDITORIAL_DURATION_SECONDS, most: MAX_IMPORTED_EDITORIAL_DURATION_SECONDS },
      }),
    )
    .join('\n')
}

const shorten = (text: string) => (text.length > SHOWN_CHARACTERS ? `${text.slice(0, SHOWN_CHARACTERS)}…` : text)
