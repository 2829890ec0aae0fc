import type { TovanApi } from '#bridge/contract'

export type DatabaseRecoveryService = TovanApi['databaseRecovery']

/** Undefined in a plain browser, which has no database. */
export function databaseRecoveryService(): DatabaseRecoveryService | undefined {
  return window.tovan?.databaseRecovery
}
