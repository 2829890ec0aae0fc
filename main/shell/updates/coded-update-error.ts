/** The interface has a text for each of these. */
export type UpdateCode =
  | 'UPDATE_UNSUPPORTED_PLATFORM'
  | 'UPDATE_CONFIGURATION_MISSING'
  | 'UPDATE_CHECK_FAILED'
  | 'UPDATE_MANIFEST_INVALID'
  | 'UPDATE_MANIFEST_SIGNATURE_INVALID'
  | 'UPDATE_VERSION_REVOKED'
  | 'UPDATE_UNSUPPORTED_OS'
  | 'UPDATE_DEVELOPMENT_MODE'
  | 'UPDATE_DOWNLOAD_CANCELLED'
  | 'UPDATE_DOWNLOAD_FAILED'
  | 'UPDATE_HASH_MISMATCH'
  | 'UPDATE_GENERATION_TASK_ACTIVE'
  | 'UPDATE_INSTALL_PERMISSION_DENIED'
  | 'UPDATE_INVALID_INSTALL_LOCATION'
  | 'UPDATE_SAVE_TIMEOUT'
  | 'UPDATE_SILENT_INSTALL_FAILED'
  | 'UPDATE_UNKNOWN'
  | 'UPDATE_INSTALL_VERSION_MISMATCH'

class UpdateError extends Error {
  readonly updateCode: UpdateCode

  constructor(message: string, updateCode: UpdateCode) {
    super(message)
    this.updateCode = updateCode
  }
}

export function codedUpdateError(message: string, code: UpdateCode): Error {
  return new UpdateError(message, code)
}

/** Undefined for a failure whose meaning depends on what was being done. */
export function updateCodeOf(error: unknown): UpdateCode | undefined {
  return error instanceof UpdateError ? error.updateCode : undefined
}
