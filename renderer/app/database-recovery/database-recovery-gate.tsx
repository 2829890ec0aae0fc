/*
 * Chooses between the interface, the recovery screen and a waiting line, from what
 * useDatabaseRecovery reports. `healthy` goes first, so the children mount in that case alone. A
 * known state goes before `error`, because the recovery screen shows the error itself. What is
 * left is the time before any state is known: a failed question can be asked again there.
 */
import type { ReactNode } from 'react'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { AppearLate } from '../../library/appear-late'
import { DatabaseRecoveryScreen } from './database-recovery-screen'
import { useDatabaseRecovery } from './use-database-recovery'

/** Lets the interface begin only when the database is in order: until then nothing behind it would answer. */
export function DatabaseRecoveryGate({ children }: { children: ReactNode }) {
  const { t } = useI18n()
  const recovery = useDatabaseRecovery()
  const { healthy, state, error } = recovery
  if (healthy) return children
  // `state` is passed again after the spread because the check narrows this variable, not the
  // property inside `recovery`.
  if (state) return <DatabaseRecoveryScreen {...recovery} state={state} />
  return (
    <main className="grid h-full place-content-center justify-items-center gap-4">
      {error ? (
        <>
          <p role="alert">{t('databaseRecovery.errors.requestFailed')}</p>
          <Button onClick={recovery.checkAgain}>{t('databaseRecovery.actions.checkAgain')}</Button>
        </>
      ) : (
        <AppearLate>
          <p role="status" className="appear-late text-fg-secondary">
            {t('databaseRecovery.checking')}
          </p>
        </AppearLate>
      )}
    </main>
  )
}
