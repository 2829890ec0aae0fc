/** What the user is told of a file that the store didn't take. */
export const IMPORT_ERRORS = {
  unsupported_format: 'canvas.import.errors.unsupported',
  file_too_large: 'canvas.import.errors.fileTooLarge',
  invalid_media: 'canvas.import.errors.readFailed',
  read_failed: 'canvas.import.errors.readFailed',
} as const
