import { describeFileFailure } from '../../foundation/errors'
import type { Translate } from '../../foundation/texts/i18n'

/** What the user is told of a file that the store didn't take. */
export const IMPORT_ERRORS = {
  unsupported_format: 'canvas.import.errors.unsupported',
  file_too_large: 'canvas.import.errors.fileTooLarge',
  invalid_media: 'canvas.import.errors.readFailed',
  read_failed: 'canvas.import.errors.readFailed',
  drive_full: 'common.errors.storageUnavailable',
} as const

/** The same of an import that failed as a whole. */
export const describeImportFailure = (error: unknown, t: Translate): string => describeFileFailure(error, t) ?? t(IMPORT_ERRORS.read_failed)
