/*
 * Renders one panel for a failed, repairing, restoring or restored database. The flags at the top
 * of the component are worked out from the reported state and the action running on this page, and
 * they decide the title, the texts and which main button is offered. The buttons here and in the
 * two option lists go through the same runAction and share `busy`, so that one action at a time
 * can be started.
 */
import { ChevronDown, ChevronUp, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import type { DatabaseRecoveryState } from '#bridge/database-recovery'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { MessageKey } from '../../foundation/texts/messages'
import { formatBackupTime } from './format-backup'
import { LostLibraryOptions } from './lost-library-options'
import { RecoveryDetails } from './recovery-details'
import type { RecoveryAction } from './use-database-recovery'

export interface DatabaseRecoveryScreenProps {
  state: DatabaseRecoveryState
  /**
   * The names double as keys: the screen puts them after databaseRecovery.errors, so a new one
   * needs a text there.
   */
  error: 'repairFailed' | 'requestFailed' | null
  running: RecoveryAction | null
  runAction: (action: RecoveryAction) => Promise<void>
}

/** Says what happened to the database, and offers what can be done about it. */
export function DatabaseRecoveryScreen({ state, error, running, runAction }: DatabaseRecoveryScreenProps) {
  const { t, locale } = useI18n()
  const [detailsOpen, setDetailsOpen] = useState(false)
  const { status, backup } = state
  const restored = status === 'restored'
  // The status counts too, since a page may open while a repair begun earlier is still under way
  // and `running` is null.
  const repairing = running === 'repair' || status === 'repairing'
  const busy = running !== null || repairing || status === 'restoring'
  // `repairing` keeps the button in place when canRetry is false, so it can show its progress.
  // With canRetry false and the status `repairing`, the button is there, loading and disabled;
  // once the repair has failed, Quit takes its place.
  const offersRepair = !restored && (state.canRetry || repairing)
  // Used when nothing has been restored: it speaks of a repair only if one is offered.
  const failureTitle = offersRepair ? 'databaseRecovery.title' : 'databaseRecovery.startupTitle'

  return (
    <main className="grid h-full overflow-y-auto p-6">
      <section
        aria-busy={busy}
        className="m-auto grid w-full max-w-120 gap-4 rounded-xl border border-border-strong bg-dialog p-6 shadow-dialog"
      >
        {!restored && <TriangleAlert size={24} className="text-warn" />}
        <div className="grid gap-2">
          <h1 className="text-xl font-semibold tracking-title">{t(restored ? 'databaseRecovery.restoredTitle' : failureTitle)}</h1>
          <p className="text-fg-secondary">{t(descriptionOf(state))}</p>
          {offersRepair && <p className="text-fg-secondary">{t('databaseRecovery.repairDescription')}</p>}
          {backup && !restored && !state.isLost && (
            <p className="text-fg-secondary">
              {interpolateMessage(t('databaseRecovery.backupAvailable'), { date: formatBackupTime(backup.createdAt, locale) })}
            </p>
          )}
        </div>
        {error && (
          <p role="alert" className="text-fg-danger">
            {t(`databaseRecovery.errors.${error}`)}
          </p>
        )}
        {repairing && (
          <p role="status" className="text-fg-secondary">
            {t('databaseRecovery.repairingDescription')}
          </p>
        )}
        {state.isLost && !restored && <LostLibraryOptions state={state} busy={busy} running={running} runAction={runAction} />}
        <div className="flex items-center justify-between gap-4">
          <Button
            variant="ghostSecondary"
            disabled={busy}
            aria-expanded={detailsOpen}
            iconRight={detailsOpen ? <ChevronUp /> : <ChevronDown />}
            onClick={() => setDetailsOpen(!detailsOpen)}
          >
            {t('databaseRecovery.actions.moreOptions')}
          </Button>
          {offersRepair ? (
            <Button size="lg" loading={repairing} disabled={busy} onClick={() => void runAction('repair')}>
              {t(repairing ? 'databaseRecovery.actions.repairing' : 'databaseRecovery.actions.repair')}
            </Button>
          ) : (
            <Button
              size="lg"
              variant={state.isLost && !restored ? 'ghostSecondary' : undefined}
              disabled={busy}
              onClick={() => void runAction('exit')}
            >
              {t('databaseRecovery.actions.exit')}
            </Button>
          )}
        </div>
        {detailsOpen && <RecoveryDetails state={state} busy={busy} running={running} runAction={runAction} />}
      </section>
    </main>
  )
}

/**
 * `restored` must be asked first, because a restored state can still carry the errorCode of the
 * failure before it, and the old error would be shown. A lost library gets its own text there: it
 * is opened by starting again, not with an earlier version. Otherwise the code becomes part of the
 * key, as in databaseRecovery.errors.DATABASE_DAMAGED, so each code needs a text of exactly that
 * name.
 */
function descriptionOf({ status, errorCode, isLost }: DatabaseRecoveryState): MessageKey {
  if (status === 'restored') return isLost ? 'databaseRecovery.lost.restored' : 'databaseRecovery.restoredDescription'
  return errorCode ? `databaseRecovery.errors.${errorCode}` : 'databaseRecovery.description'
}
