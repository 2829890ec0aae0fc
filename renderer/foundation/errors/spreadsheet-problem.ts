import { MAX_IMPORTED_EDITORIAL_DURATION_SECONDS, MIN_EDITORIAL_DURATION_SECONDS } from '#schema/scripts/spreadsheets/spreadsheet-import'
import type { ScriptSpreadsheetImportErrorCode } from '#schema/scripts/spreadsheets/spreadsheet-import-error'
import type { Translate } from '../texts/i18n'
import { interpolateMessage } from '../texts/interpolate-message'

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

interface SpreadsheetProblem {
  code: ScriptSpreadsheetImportErrorCode
  row?: number
  detail?: string
}

/** What keeps a storyboard's sheet, or one of its rows, from being read. */
export function localizeSpreadsheetProblem({ code, row, detail = '' }: SpreadsheetProblem, t: Translate): string {
  return interpolateMessage(t(`canvas.scriptDialog.spreadsheet.errors.${TEXT_NAMES[code]}`), {
    ...{ row: row ?? '-', text: shorten(detail) },
    ...{ least: MIN_EDITORIAL_DURATION_SECONDS, most: MAX_IMPORTED_EDITORIAL_DURATION_SECONDS },
  })
}

const shorten = (text: string) => (text.length > SHOWN_CHARACTERS ? `${text.slice(0, SHOWN_CHARACTERS)}…` : text)
