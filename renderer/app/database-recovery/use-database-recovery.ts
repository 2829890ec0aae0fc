/*
 * Holds what the page knows of the database recovery and runs its actions one at a time. Reads and
 * actions write their answers into the same state. While the main process works on something begun
 * elsewhere, the state is read again every second.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { DatabaseRecoveryState } from '#bridge/database-recovery'
import { type DatabaseRecoveryService, databaseRecoveryService } from './database-recovery-service'

export type RecoveryAction = 'repair' | 'restore' | 'newLibrary' | 'development' | 'folder' | 'exit'

/** How often to ask while the main process works on something that this page hasn't begun. */
const POLL_INTERVAL_MS = 1000

/**
 * A Record over all actions, so a new one without a request fails to compile. A request that
 * answers with nothing leaves the state as it was.
 */
const REQUESTS: Record<RecoveryAction, (service: DatabaseRecoveryService) => Promise<DatabaseRecoveryState | void>> = {
  repair: (service) => service.retryAndRestart(),
  restore: (service) => service.restore(),
  newLibrary: (service) => service.startNewLibrary(),
  development: (service) => service.useIsolatedDevelopmentData(),
  folder: (service) => service.openBackupFolder(),
  exit: (service) => service.exit(),
}
/** After these the program ends or starts again, and the page stays busy until then. */
const LAST_ACTIONS: readonly RecoveryAction[] = ['repair', 'newLibrary', 'development', 'exit']

export function useDatabaseRecovery() {
  // Kept in state so that it stays the same from render to render; otherwise read would change and
  // the effects would start over.
  const [service] = useState(databaseRecoveryService)
  /** Null until it is known. */
  const [state, setState] = useState<DatabaseRecoveryState | null>(null)
  const [error, setError] = useState<'repairFailed' | 'requestFailed' | null>(null)
  const [readFailed, setReadFailed] = useState(false)
  const [running, setRunning] = useState<RecoveryAction | null>(null)
  // A ref, because a second press before the next render would still see the old value of running.
  const locked = useRef(false)

  const read = useCallback(() => {
    service?.getState().then(
      (answer) => {
        setState(answer)
        setReadFailed(false)
      },
      () => setReadFailed(true),
    )
  }, [service])

  useEffect(read, [read])

  // An action of this page brings its own answer, so no polling is needed meanwhile.
  const othersWork = running === null && (state?.status === 'repairing' || state?.status === 'restoring')
  useEffect(() => {
    if (!othersWork) return
    const timer = setInterval(read, POLL_INTERVAL_MS)
    return () => clearInterval(timer)
  }, [othersWork, read])

  async function runAction(action: RecoveryAction) {
    if (!service || locked.current) return
    locked.current = true
    setError(null)
    setReadFailed(false)
    setRunning(action)
    try {
      const answer = await REQUESTS[action](service)
      if (answer) setState(answer)
      // Skips the unlocking below, so nothing more can be pressed after success. A failure goes
      // through the catch and does unlock.
      if (LAST_ACTIONS.includes(action)) return
    } catch (failure) {
      console.error('[TovanStudio][database-recovery] An action failed.', action, failure)
      setError(action === 'repair' ? 'repairFailed' : 'requestFailed')
      // The main process has recorded what is possible now.
      if (action === 'repair' || action === 'restore') await service.getState().then(setState, () => {})
    }
    locked.current = false
    setRunning(null)
  }

  // Without a service, the page counts as healthy. The error of an action goes before that of a
  // failed read: 'repairFailed' stays even if a later read fails too.
  return {
    healthy: !service || state?.status === 'healthy',
    state,
    error: error ?? (readFailed ? 'requestFailed' : null),
    running,
    runAction,
    checkAgain: () => {
      setError(null)
      setReadFailed(false)
      read()
    },
  }
}
