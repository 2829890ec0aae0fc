/*
 * Connects the recovery screen's requests to the recovery service and, where an action calls for
 * it, to a restart through the hooks. The actions that change something pass through one shared
 * guard. Reading the state and opening the backup folder bypass it, so they still answer while a
 * repair or restore is running.
 */
import type { DatabaseRecoveryState } from '#bridge/database-recovery'
import type { Handlers } from '../platform/bridge'
import type { DatabaseMigrationRecoveryService } from './recovery-service'

export interface RecoveryHooks {
  restartAfterRepair(): Promise<void>
  /** Development builds only. */
  restartWithIsolatedDevelopmentData?(state: DatabaseRecoveryState): Promise<void>
  openPath(path: string): Promise<void>
  quit(): Promise<void>
}

/** One action runs at a time, and the program doesn't end in the middle of it. */
export function databaseRecoveryRequests(service: DatabaseMigrationRecoveryService, hooks: RecoveryHooks): Handlers<'databaseRecovery'> {
  let isRunning = false

  async function act<Result>(action: () => Promise<Result>): Promise<Result> {
    // A second request is rejected, not queued. Nothing is awaited between this check and setting
    // the flag, so two requests can't both get through.
    if (isRunning) throw new Error('A database recovery action is already running.')
    isRunning = true
    try {
      return await action()
    } finally {
      // A failed action frees the guard as well, or no further attempt would be possible.
      isRunning = false
    }
  }

  async function retryAndRestart(): Promise<void> {
    if (!(await service.retryFailedMigration())) {
      throw new Error('Database repair could not complete. The recovery state contains the failure details.')
    }
    // The repair has succeeded by now, so a failed restart is recorded separately to make the
    // state show it, then passed on to the caller.
    await hooks.restartAfterRepair().catch(async (error: unknown) => {
      await service.recordMigrationFailure(error)
      throw error
    })
  }

  async function restore(): Promise<DatabaseRecoveryState> {
    const state = await service.restorePreparedBackup()
    // A failed restore doesn't throw but comes back as a state, hence the check of the status.
    if (state.status === 'restored' && state.isLost) await hooks.restartAfterRepair()
    return state
  }

  async function startNewLibrary(): Promise<void> {
    service.startNewLibrary()
    await hooks.restartAfterRepair()
  }

  function restartOnIsolatedData(): Promise<void> {
    if (!hooks.restartWithIsolatedDevelopmentData) throw new Error('Isolated development data is available in development mode only.')
    return hooks.restartWithIsolatedDevelopmentData(service.getState())
  }

  return {
    getState: () => service.getState(),
    retryAndRestart: () => act(retryAndRestart),
    restore: () => act(restore),
    startNewLibrary: () => act(startNewLibrary),
    useIsolatedDevelopmentData: () => act(restartOnIsolatedData),
    openBackupFolder: () => hooks.openPath(service.getBackupRoot()),
    exit() {
      if (!isRunning) void hooks.quit()
    },
  }
}
