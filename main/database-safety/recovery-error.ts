import type { DatabaseErrorCode } from '#bridge/database-recovery'

const MAX_REASON_LENGTH = 16_384

/** A failure that the recovery screen tells apart from others. */
export class RecoveryError extends Error {
  readonly recoveryCode: DatabaseErrorCode

  constructor(recoveryCode: DatabaseErrorCode, message: string, cause?: unknown) {
    super(message, { cause })
    this.recoveryCode = recoveryCode
  }
}

export const backupUnavailable = (message: string) => new RecoveryError('DATABASE_BACKUP_UNAVAILABLE', message)

export const libraryMissing = () => new RecoveryError('DATABASE_MISSING', 'The library is missing or empty.')

export function errorReason(error: unknown): string {
  return describe(error).replaceAll('\0', '').slice(0, MAX_REASON_LENGTH)
}

function describe(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  // That the disk is full, say, is known only to the cause.
  const cause = error.cause instanceof Error ? `\nCaused by: ${error.cause.message}` : ''
  return (error.stack ?? error.message) + cause
}
