import type { UpdateCode } from '#bridge/updates'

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
